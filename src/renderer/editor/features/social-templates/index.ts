import type { Feature } from '../../registry.ts'
import { SaveTemplate } from './SaveTemplate.tsx'
import { TemplatesPanel } from './TemplatesPanel.tsx'

/** Designs that become posts: the gallery beside the board, and the way a finished post gets into it. */
export const feature: Feature = {
  places: { 'left.social-templates': TemplatesPanel, 'over.social-template': SaveTemplate },
}
