/** What records kept for other programs refer to, as the drawing changes. */
import { isSameName } from './names.ts'
import type { Tx } from './session.ts'
import type { Document, KeptName, KeptTarget } from './types.ts'

/** Has the records follow something to its new name. */
export function renameKept(
  tx: Tx,
  { kept }: Document,
  kinds: readonly KeptName[],
  from: string,
  to: string,
): void {
  const isMeant = (target: KeptTarget) =>
    'name' in target && kinds.includes(target.kind) && isSameName(target.name, from)
  if (!kept?.targets.some(isMeant)) return
  const targets = kept.targets.map((each) => (isMeant(each) ? { ...each, name: to } : each))
  tx.props(kept, { targets })
}
