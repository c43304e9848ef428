// "npm start": sets up what is missing, builds, and opens the window.
import { findOnPath } from '../host/shell/findBrowser.js'
import { runCommand, setUp, setUpOptional } from './setup.js'

await runCommand(async () => {
  setUp()
  if (process.platform === 'linux') {
    // Either display variable is enough, and `--headless` needs neither.
    if (
      !process.env.DISPLAY &&
      !process.env.WAYLAND_DISPLAY &&
      !process.argv.includes('--headless')
    )
      throw new Error('Quillmere opens a window, so start it from a desktop session.')
    // What is still missing afterwards is ignored, so the start goes on without a dialog program.
    if (!findOnPath('kdialog')) setUpOptional('zenity')
  }
  // Imported only now: a static import would load build.js and its own imports before `setUp` had
  // installed the packages.
  const { build, canBuild, isUpToDate } = await import('./build.js')
  if (canBuild()) await build()
  else if (!(await isUpToDate()))
    throw new Error(
      'Quillmere has changed since it was built, and its folder is not yours to write to. Have its owner run "npm run build".',
    )
  await import(new URL('../dist/program.js', import.meta.url).href)
})
