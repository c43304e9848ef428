// "npm test": sets up what is missing, checks types and style, and runs every test.
import { spawnSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { runCommand, setUp, setUpOptional } from './setup.js'

await runCommand(async () => {
  setUp()
  if (process.platform === 'linux') {
    // Holds what is absent even after the attempt to install it; that shortens the run but doesn't
    // stop it.
    const missing = setUpOptional('Xvfb', 'openbox', 'xdotool', 'zenity')
    if (missing.length) console.log(`Skipping the tests that need ${missing.join(' and ')}.`)
  }
  const { styleHolds, typesHold } = await import('./check.js')
  // A throw here ends in `runCommand`, which prints the message and sets exit code 1, so no test
  // starts.
  if (!typesHold()) throw new Error('The types do not hold.')
  if (!styleHolds()) throw new Error('The style does not hold; "npm run format" mends most of it.')
  const vitest = fileURLToPath(new URL('../node_modules/vitest/vitest.mjs', import.meta.url))
  const { status } = spawnSync(process.execPath, [vitest, 'run', ...process.argv.slice(2)], {
    cwd: fileURLToPath(new URL('..', import.meta.url)),
    stdio: 'inherit',
  })
  // The status is null when a signal ended the test run; that counts as failure.
  process.exitCode = status ?? 1
})
