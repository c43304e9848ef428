/**
 * The files behind the references of one drawing. References of references multiply, and many may lead to
 * the same file: each is read and parsed once for each opening or reload.
 */
import type { Api, FoundDrawing } from '../../../src/api/contract.ts'
import { codeOf } from '../../../src/core/model/errors.ts'
import type { Block, Document } from '../../../src/core/model/types.ts'
import type { ParseDrawing, Refusal } from '../../../src/core/xref/loading.ts'
import { roomBeside } from './memory.ts'
import { unlessCancelled } from './readerThread.ts'
import { loadDrawing, type OpeningApi } from './reading.ts'

/** Every reference that is loaded takes memory of its own, whether its file is known or not. */
const MOST_LOADS = 20_000
const MOST_BYTES = 2 ** 30

export type ReferenceApi = OpeningApi & Pick<Api, 'xrefRead' | 'imageRead' | 'refsDecide'>

export interface ReferenceOptions {
  signal?: AbortSignal | null
  /** The drawings that share the memory of the window, this one among them. */
  beside?: readonly Document[]
}

/** Its bytes are gone once it was parsed. */
type XrefFile = FoundDrawing & { size: number }
type Answer = XrefFile | Refusal | null

export class XrefFiles {
  /** What the files hold. */
  readonly docs: Document[] = []
  /** The paths of references that were left out because there are too many. */
  readonly excess = new Set<string>()
  /** The paths of references, and pictures, whose drive doesn't answer. */
  readonly silent = new Set<string>()
  private readonly api: OpeningApi & Pick<Api, 'xrefRead'>
  private readonly drawing: string | null
  private readonly options: ReferenceOptions
  private readonly answers = new Map<string, Promise<Answer>>()
  private readonly refused = new Set<string>()
  private readonly parsed = new Map<string, Promise<Document>>()
  private loads = MOST_LOADS
  private bytes = MOST_BYTES

  constructor(
    api: OpeningApi & Pick<Api, 'xrefRead'>,
    drawing: string | null,
    options: ReferenceOptions = {},
  ) {
    this.api = api
    this.drawing = drawing
    this.options = options
  }

  readonly find = async (path: string): Promise<Answer> => {
    const asked = this.answers.get(path) ?? this.ask(path)
    this.answers.set(path, asked)
    const answer = await asked
    if (!answer || 'refused' in answer) return answer
    if (this.loads <= 0 || this.bytes <= 0) {
      this.excess.add(path)
      throw new RangeError('The drawing refers to too much.')
    }
    this.loads--
    this.bytes -= answer.size
    return answer
  }

  private async ask(path: string): Promise<Answer> {
    if (!this.drawing) return null
    const answer = await this.unlessSilent(path, this.api.xrefRead(this.drawing, path))
    if (answer && 'bytes' in answer) return { ...answer, size: answer.bytes.length }
    if (answer) this.refused.add(path)
    return answer
  }

  /** What the host answers about a file. */
  async unlessSilent<Found>(path: string, asked: Promise<Found>): Promise<Found> {
    try {
      return await unlessCancelled(asked, this.options.signal)
    } catch (error) {
      if (codeOf(error) === 'ETIMEDOUT') this.silent.add(path)
      throw error
    }
  }

  /** The user has agreed to files that were held back. */
  askAgain(): void {
    for (const path of this.refused) this.answers.delete(path)
    this.refused.clear()
  }

  /** Gives a drawing whose own references can be loaded without a trace in the next one. */
  readonly parse: ParseDrawing<XrefFile> = async (_, { path, bytes }) => {
    const reading = this.parsed.get(path) ?? this.read(bytes)
    this.parsed.set(path, reading)
    const doc = await reading
    const blocks = new Map<string, Block>()
    for (const [name, block] of doc.blocks) {
      const { xref } = block
      blocks.set(name, xref ? { ...block, entities: [], xref: { ...xref } } : { ...block })
    }
    const { layers, linetypes, textStyles, mlineStyles } = doc
    return {
      ...doc,
      layers: new Map(layers),
      linetypes: new Map(linetypes),
      textStyles: new Map(textStyles),
      ...(mlineStyles && { mlineStyles: new Map(mlineStyles) }),
      blocks,
    }
  }

  private async read(bytes: Uint8Array): Promise<Document> {
    const { signal, beside = [] } = this.options
    const room = roomBeside([...beside, ...this.docs])
    const { doc } = await loadDrawing(this.api, 'xref.dxf', bytes, { signal, room })
    this.docs.push(doc)
    return doc
  }
}
