// SPDX-License-Identifier: GPL-3.0-or-later
//
// A thread that ends the conversion, which hears nothing itself, when the program that asked for it is gone.
// Windows doesn't tell.
import { workerData } from 'node:worker_threads'

const LOOK_EVERY_MS = 1000

setInterval(() => {
  if (process.ppid !== workerData) process.kill(process.pid, 'SIGKILL')
}, LOOK_EVERY_MS)
