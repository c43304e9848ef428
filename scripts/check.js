// Type-checks the whole tree: the drawing logic, the host, the window and the tests, each against
// the platform it really runs on. Then looks at its style.
import { spawnSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const compiler = fileURLToPath(new URL('../node_modules/typescript/bin/tsc', import.meta.url))

/** True when every part of the tree type-checks; what is wrong has been printed. */
export function typesHold() {
  return ['core', 'host', 'window', 'test']
    .map((part) =>
      spawnSync(process.execPath, [compiler, '-p', `tsconfig.${part}.json`], {
        cwd: root,
        stdio: 'inherit',
      }),
    )
    .every((run) => run.status === 0)
}

/** True when the linter finds nothing; what it found has been printed. */
export function styleHolds() {
  const linter = fileURLToPath(new URL('../node_modules/@biomejs/biome/bin/biome', import.meta.url))
  const { status } = spawnSync(process.execPath, [linter, 'check', '.'], {
    cwd: root,
    stdio: 'inherit',
  })
  return status === 0
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const holds = [typesHold(), styleHolds()].every(Boolean)
  process.exitCode = holds ? 0 : 1
}
