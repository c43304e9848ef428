/** Starts the drawing window. */
import { App } from './app/app.ts'

const app = new App()
Object.assign(globalThis, { app })
app.start()
