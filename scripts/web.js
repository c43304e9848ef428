// "npm run web": serves the window as a plain page for any browser, without the host. Every static
// server can do the same with dist/renderer.
import { fileURLToPath } from 'node:url'
import { runCommand, setUp } from './setup.js'

await runCommand(async () => {
  setUp()
  const { build } = await import('./build.js')
  await build()
  const { context } = await import('esbuild')
  const servedir = fileURLToPath(new URL('../dist/renderer', import.meta.url))
  const server = await context({ logLevel: 'silent' })
  const { port } = await server.serve({ servedir, host: '127.0.0.1' })
  console.log(`Quillmere is at http://localhost:${port}`)
})
