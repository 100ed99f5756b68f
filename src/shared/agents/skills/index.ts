import type { SkillDraft } from '../../ai/skills.ts'
import { ACCESSIBILITY_AUDIT } from './accessibility-audit.ts'
import { BRAND_GUIDELINES } from './brand-guidelines.ts'
import { CANVAS_DESIGN } from './canvas-design.ts'
import { COMPONENT_AUTHORING } from './component-authoring.ts'
import { DEV_HANDOFF } from './dev-handoff.ts'
import { FRONTEND_DESIGN } from './frontend-design.ts'
import { MIRELO_DESIGN_SYSTEM } from './mirelo-design-system.ts'
import { MOTION_OPUS } from './motion-opus.ts'
import { RESPONSIVE_SKILL } from './responsive-design.ts'
import { SOCIAL_CAMPAIGN } from './social-campaign.ts'
import { SOUND_SKILL } from './sound-design.ts'
import { THEME_FACTORY } from './theme-factory.ts'
import { TURKISH_MICROCOPY } from './turkish-microcopy.ts'
import { UX_REVIEW } from './ux-review.ts'

/** The built-in skills, which are instructions for agents on certain kinds of work. */
export const DEFAULT_SKILLS: readonly SkillDraft[] = [
  ...[ACCESSIBILITY_AUDIT, BRAND_GUIDELINES, CANVAS_DESIGN, COMPONENT_AUTHORING, DEV_HANDOFF],
  ...[FRONTEND_DESIGN, MIRELO_DESIGN_SYSTEM, MOTION_OPUS, RESPONSIVE_SKILL, SOCIAL_CAMPAIGN, SOUND_SKILL],
  ...[THEME_FACTORY, TURKISH_MICROCOPY, UX_REVIEW],
]
