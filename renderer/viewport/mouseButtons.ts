/** The buttons of a mouse as events number them. */
export const LEFT = 0
export const MIDDLE = 1
export const RIGHT = 2
