import { claudeCode } from './claude-code.ts'
import type { CliSpec } from './spec.ts'

/** In the order in which people see them. */
export const CLI_SPECS: readonly CliSpec[] = [claudeCode]

export const cliSpec = (id: string): CliSpec | undefined => CLI_SPECS.find((spec) => spec.id === id)
