import { TestRunner } from 'vitest'
import { missingTools } from './setup.mjs'

/** Skips the current test if one of these tools isn't installed. */
export function needs(...tools: string[]): void {
  const missing = missingTools(...tools)
  if (missing.length > 0) skipTestWithout(...missing)
}

/**
 * Skips the current test because these tools are missing on this machine. `npm test` lists all tests that were skipped
 * for this reason at its end.
 */
export function skipTestWithout(...missingTools: string[]): never {
  const { meta, context } = TestRunner.getCurrentTest()!
  Object.assign(meta, { missing: missingTools })
  return context.skip(`without ${missingTools.join(', ')}`)
}
