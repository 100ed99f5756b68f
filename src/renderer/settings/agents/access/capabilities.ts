import type {
  AccessLogEntry,
  AccessState,
  ReachCapability,
  ReachPolicy,
} from '../../../../shared/agents/reach/access.ts'
import { TARGETS_WITHOUT_NAME } from '../../../../shared/agents/reach/tools.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { IconName } from '../../../design/icons/icons.ts'

/**
 * The kinds of access that agents can get. `label` and `about` are English texts, which are translated when they are
 * shown.
 */
export const CAPABILITIES: readonly { id: ReachCapability; label: string; icon: IconName; about: string }[] =
  [
    {
      id: 'web',
      label: 'Web pages',
      icon: '24.globe',
      about:
        'Agents open pages of the web, look at them and bring their designs into your file. They see what anybody sees: they aren’t signed in anywhere.',
    },
    {
      id: 'github',
      label: 'GitHub',
      icon: '24.branch',
      about:
        'Agents read code in the repositories you pick, so that designs fit what is built. They can’t write.',
    },
    {
      id: 'files',
      label: 'Folders',
      icon: '24.folder',
      about:
        'Agents read files in the folders you pick. Places that may hold secrets, such as keys and passwords, stay closed.',
    },
    {
      id: 'apps',
      label: 'Other apps’ windows',
      icon: '24.window.layout',
      about: 'Agents see a picture of one window of another app, once you have picked it.',
    },
  ]

export const POLICIES: readonly { id: ReachPolicy; label: string }[] = [
  { id: 'off', label: 'Off' },
  { id: 'ask', label: 'Ask each time' },
  { id: 'allow', label: 'Always allow' },
]

export const OUTCOME_LABELS: Readonly<Record<AccessLogEntry['outcome'], string>> = {
  ok: 'Allowed',
  refused: 'Refused',
  denied: 'You said no',
  error: 'Failed',
}

/**
 * Translates a text from the access log that says what an agent accessed. Only placeholders such as "(your
 * repositories)" are translated; names stay as they are.
 */
export function translateAccessTarget(target: string): string {
  const unnamed = Object.values(TARGETS_WITHOUT_NAME).find(
    (text) => target === text || target.startsWith(`${text} › `),
  )
  return unnamed ? t(unnamed) + target.slice(unnamed.length) : target
}

/** Returns the capabilities that this build offers. */
export const offeredCapabilities = ({ offered }: Pick<AccessState, 'offered'>) =>
  CAPABILITIES.filter(({ id }) => offered.includes(id))

/**
 * Returns the effective policy: if the organisation has turned a capability off, the user's own choice is
 * ignored.
 */
export const effectivePolicy = ({ settings, forcedOff }: AccessState, id: ReachCapability): ReachPolicy =>
  forcedOff.includes(id) ? 'off' : settings.policies[id]
export const effectivePolicyLabel = (view: AccessState, id: ReachCapability): string =>
  POLICIES.find((policy) => policy.id === effectivePolicy(view, id))!.label
