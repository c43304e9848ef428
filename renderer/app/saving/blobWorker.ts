/** Makes one Blob of the pieces of a large file: the browser copies them, which would hold the window. */
const thread = globalThis as unknown as {
  onmessage: (event: MessageEvent<Uint8Array<ArrayBuffer>[]>) => void
  postMessage(content: Blob): void
}

thread.onmessage = ({ data }) => thread.postMessage(new Blob(data))
