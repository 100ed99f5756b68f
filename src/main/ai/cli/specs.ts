import { antigravity } from './antigravity.ts'
import { claudeCode } from './claude-code.ts'
import { codex } from './codex.ts'
import { cursorAgent } from './cursor-agent.ts'
import type { CliSpec } from './spec.ts'

/** All agents' programs, in the order in which users see them. */
export const CLI_SPECS: readonly CliSpec[] = [claudeCode, antigravity, codex, cursorAgent]

export const findCliSpec = (id: string): CliSpec | undefined => CLI_SPECS.find((spec) => spec.id === id)
