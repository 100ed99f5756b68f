/**
 * Puts the chapters into the kernel's hooks. Each chapter has one function of its own that fills in what it
 * does (`installLayout(hooks)`), called here; importing this file makes the engine whole.
 */
import { readCalls } from './calls/reads.ts'
import { stepCalls } from './calls/steps.ts'
import { writeCalls } from './calls/writes.ts'
import { historyCommands } from './commands/history.ts'
import { hooks } from './hooks.ts'
import { installLayout } from './layout/install.ts'
import { installLook } from './look/index.ts'
import { installOut } from './out/index.ts'
import { installText } from './text/install.ts'
import { installVector } from './vector/index.ts'

installLayout(hooks)
Object.assign(hooks.calls, readCalls, writeCalls, stepCalls)
Object.assign(hooks.commands, historyCommands)
installLook(hooks)
installOut(hooks)
installVector(hooks)
installText(hooks)

export { hooks }
