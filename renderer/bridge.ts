/** The way to the host. It is in the page before any module of the window runs. */
import type { Api } from '../src/api/contract.ts'

export const { api } = globalThis as unknown as { api: Api }
