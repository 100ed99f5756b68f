import { addDefaultSkills, type SkillRecord } from '../../../../shared/ai/skills.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { SharedList, type SharedListState, useSharedList } from '../shared-list.ts'

/**
 * The user's own skills together with the built-in ones. The list is read again on changes, because agents can change
 * skills, too.
 */
export const skillsList = new SharedList<SkillRecord>(
  async () => {
    const { ai } = getStoreClient()
    const [own, off, { DEFAULT_SKILLS }] = await Promise.all([
      ai.skills(),
      ai.defaultSkillsOff(),
      import('../../../../shared/agents/skills/index.ts'),
    ])
    return addDefaultSkills(own, off, DEFAULT_SKILLS)
  },
  (changed) => getStoreClient().ai.watch(changed),
)

export const useSkills = (): SharedListState<SkillRecord> => useSharedList(skillsList)
