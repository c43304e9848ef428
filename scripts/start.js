// "npm start": sets up what is missing, builds, and opens the window.
import { findOnPath } from '../host/shell/findBrowser.js'
import { runCommand, setUp, setUpOptional } from './setup.js'

await runCommand(async () => {
  setUp()
  if (process.platform === 'linux') {
    if (
      !process.env.DISPLAY &&
      !process.env.WAYLAND_DISPLAY &&
      !process.argv.includes('--headless')
    )
      throw new Error('Quillmere opens a window, so start it from a desktop session.')
    if (!findOnPath('kdialog')) setUpOptional('zenity', 'zenity')
  }
  const { build } = await import('./build.js')
  await build()
  await import(new URL('../dist/program.js', import.meta.url).href)
})
