import type { AiBalance, AiUsageEntry } from '../ai/actions.ts'
import type { SkillRecord } from '../ai/skills.ts'

export interface StoredAiUsage extends AiUsageEntry {
  id: string
  /** ms since 1970. */
  at: number
}

export interface AiHistoryQuery {
  /** "2027-01"; all months without it. */
  month?: string
  cursor?: string
  /** 1 to 500. */
  limit?: number
}

/** What AI was used for, and the user's own skills. */
export interface AiRepository {
  record(entry: Partial<AiUsageEntry>): Promise<StoredAiUsage>
  /** Of the month of `now`, else of this one. */
  balance(allowance: number, now?: number): Promise<AiBalance>
  /** The newest first. */
  history(query?: AiHistoryQuery): Promise<{ entries: StoredAiUsage[]; cursor: string | null }>
  skills(): Promise<SkillRecord[]>
  /** With an id it changes that one. */
  saveSkill(skill: {
    id?: string
    name: string
    description: string
    instructions: string
    enabled?: boolean
  }): Promise<SkillRecord>
  removeSkill(id: string): Promise<void>
  /** Names of the built-in ones that were turned off. */
  defaultSkillsOff(): Promise<string[]>
  setDefaultSkillOn(name: string, on: boolean): Promise<string[]>
}
