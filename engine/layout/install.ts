import type { Hooks } from '../hooks.ts'
import { layOutMarked } from './run.ts'
import { beforeWrite, stored } from './store.ts'

/** Puts layout into the kernel's hooks. */
export function installLayout(hooks: Hooks) {
  hooks.layout = layOutMarked
  hooks.beforeWrite = beforeWrite
  hooks.stored = stored
}
