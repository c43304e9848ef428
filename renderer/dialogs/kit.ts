/** Everything a module needs to ask or tell the user something. */
export { counted } from './counted.ts'
export { type Child, el, labelled, scrollByWheel, select, tableHead } from './element.ts'
export * from './modal.ts'
export { ABOVE_0, num, numberField, numberIn } from './numberField.ts'
export { choosing, closePopUp, popMenu, popUp } from './popMenu.ts'
export * from './properties.ts'
export { followDrag, type StagePanel, stagePanel } from './stagePanel.ts'
export { isToastShown, type ProgressToast, progressToast, toast, toastAfter } from './toast.ts'
