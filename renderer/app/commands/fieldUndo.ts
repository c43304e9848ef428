/**
 * A browser keeps one undo list for all fields of a page. With nothing left to undo in the field being typed
 * in, it would go on to change another one; each keeps to its own here.
 */
export function keepUndoInField(): void {
  document.addEventListener('beforeinput', (event) => {
    const isHistory = event.inputType === 'historyUndo' || event.inputType === 'historyRedo'
    if (isHistory && event.target !== document.activeElement) event.preventDefault()
  })
}
