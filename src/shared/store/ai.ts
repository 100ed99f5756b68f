import type { AiBalance, AiUsageEntry } from '../ai/actions.ts'
import type { SkillRecord } from '../ai/skills.ts'

export interface StoredAiUsage extends AiUsageEntry {
  id: string
  /** When AI was used, in milliseconds since 1970. */
  at: number
}

export interface AiHistoryQuery {
  /** The month to list, such as "2027-01". Without it, all months are listed. */
  month?: string
  cursor?: string
  /** The maximum number of entries in the result, from 1 to 500. */
  limit?: number
}

/** Records what AI was used for, and stores the skills that the user has written for agents. */
export interface AiRepository {
  record(entry: Partial<AiUsageEntry>): Promise<StoredAiUsage>
  /**
   * Returns how many AI credits of the monthly `allowance` were used and how many are left. `now` selects the month, by
   * default the current one.
   */
  balance(allowance: number, now?: number): Promise<AiBalance>
  /** Lists what AI was used for, newest first. */
  history(query?: AiHistoryQuery): Promise<{ entries: StoredAiUsage[]; cursor: string | null }>
  skills(): Promise<SkillRecord[]>
  /** Changes the skill with the given `id`. Without an `id`, creates a new skill. */
  saveSkill(skill: {
    id?: string
    name: string
    description: string
    instructions: string
    enabled?: boolean
  }): Promise<SkillRecord>
  removeSkill(id: string): Promise<void>
  /** Returns the names of the built-in skills that the user has turned off. */
  defaultSkillsOff(): Promise<string[]>
  setDefaultSkillOn(name: string, on: boolean): Promise<string[]>
}
