/** "1 block", "2 blocks": a number, as it is to be written, with a noun that takes an s. */
export function counted(count: number, noun: string, written = String(count)): string {
  return `${written} ${noun}${count === 1 ? '' : 's'}`
}

/** "1,234,567". */
export function grouped(count: number): string {
  return count.toLocaleString('en-US')
}
