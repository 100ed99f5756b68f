/*
 * Connects the usage ledger, the skill store and the credit reports into one repository. Input is
 * checked first, then the work runs in one queue that all three share, because they read and
 * rewrite whole files. A recorded use goes to the ledger and, if it has an organisation and costs
 * credits, also to the reports. Requests to the cloud service run outside the queue.
 */
import { formatUtcDay } from '../../shared/library-usage/calendar.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import type { AiRepository, FileMeta, FileSpace } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { SerialQueue } from '../serial-queue.ts'
import { newId } from '../workspace/rules.ts'
import type { AiFiles } from './files.ts'
import { AiUsageLedger, parseHistoryQuery, parseUsageEntry } from './ledger.ts'
import { AiReports } from './reports.ts'
import { checkSkillId, checkSkillName, parseSkillInput, SkillStore } from './skills.ts'

export interface AiServiceHost {
  files: AiFiles
  getMeta(fileKey: string): Pick<FileMeta, 'editorType'> | null
  /** Returns the organisation of a file, to which credits spent in the file are reported. */
  spaceOf(fileKey: string): Pick<FileSpace, 'orgId'> | null
  log: Log
  now(): number
  after(ms: number, run: () => void): () => void
}

/**
 * Creates the store's service for AI features. It records their usage, reports credits to organisations, and stores the
 * user's skills.
 */
export function createAiService(host: AiServiceHost): {
  repository: AiRepository
  reports: AiReports
  /** Emits "skills" when skills have changed, so that pages and agents load them again. */
  events: Emitter<'skills'>
} {
  const { files, log, now } = host
  const queue = new SerialQueue()
  const inTurn = <T>(task: () => Promise<T>) => queue.run(task)
  const ledger = new AiUsageLedger(files, log)
  const skills = new SkillStore(files, log)
  const reports = new AiReports({ files, log, now, after: host.after, runInQueue: inTurn })
  const events = new Emitter<'skills'>()
  // Emits only after the change has been written, so that pages which load the skills again get
  // the new ones. A failed change emits nothing.
  const changeSkills = async <T>(change: () => Promise<T>): Promise<T> => {
    const done = await inTurn(change)
    events.emit('skills')
    return done
  }
  const repository: AiRepository = {
    async record(given) {
      const entry = parseUsageEntry(given)
      return inTurn(async () => {
        const { fileKey } = entry
        // An organisation given with the entry comes first, then that of the file.
        const orgId = entry.orgId ?? (fileKey ? host.spaceOf(fileKey)?.orgId : null) ?? null
        const stored = { ...entry, orgId, id: newId(), at: now() }
        await ledger.add(stored)
        // The report is added directly, not through `inTurn`. This task already occupies the
        // queue, so waiting for another task in it would never end.
        if (orgId && stored.credits > 0)
          await reports.addCredits({
            orgId,
            day: formatUtcDay(stored.at),
            credits: stored.credits,
            editorType: (fileKey && host.getMeta(fileKey)?.editorType) || 'design',
          })
        return stored
      })
    },
    // Without a valid time, the balance is that of the current month.
    balance: async (allowance, at) =>
      inTurn(() => ledger.balance(allowance, Number.isFinite(at) ? at! : now())),
    async history(given) {
      const query = parseHistoryQuery(given)
      return inTurn(() => ledger.history(query, now()))
    },
    skills: () => inTurn(() => skills.list()),
    async saveSkill(given) {
      const skill = parseSkillInput(given)
      return changeSkills(() => skills.save(skill, now()))
    },
    async removeSkill(given) {
      const id = checkSkillId(given, 'ai.removeSkill')
      return changeSkills(() => skills.remove(id))
    },
    defaultSkillsOff: () => inTurn(() => skills.disabledDefaultSkills()),
    async setDefaultSkillOn(given, on) {
      const name = checkSkillName(given)
      // Anything but `true` switches the skill off.
      return changeSkills(() => skills.setDefaultSkillEnabled(name, on === true))
    },
  }
  return { repository, reports, events }
}
