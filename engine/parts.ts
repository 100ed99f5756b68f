/**
 * Puts the chapters into the kernel's hooks. Each chapter has one function of its own that fills in what it
 * does (`installLayout(hooks)`), called here; importing this file makes the engine whole.
 */
import { hooks } from './hooks.ts'
import { installLook } from './look/index.ts'

installLook(hooks)

export { hooks }
