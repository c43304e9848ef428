/** The browser's own file picker. */

export interface PickOptions {
  /** The types offered, such as ".dxf,.dwg"; all when empty. */
  accept?: string
  multiple?: boolean
  /** A whole folder, with everything in it. */
  folder?: boolean
}

/** The chosen files; none when cancelled. */
export function pickFiles({ accept = '', multiple, folder }: PickOptions): Promise<File[]> {
  return new Promise((resolve) => {
    const input = document.createElement('input')
    input.type = 'file'
    input.accept = accept
    input.multiple = Boolean(multiple)
    input.webkitdirectory = Boolean(folder)
    input.onchange = () => resolve([...(input.files ?? [])])
    input.oncancel = () => resolve([])
    input.click()
  })
}
