import type { Feature } from '../../registry.ts'
import { SaveTemplateDialog } from './SaveTemplateDialog.tsx'
import { TemplatesPanel } from './TemplatesPanel.tsx'

/** Templates for posts: the panel from which users insert them, and the dialog for saving a post as a template. */
export const feature: Feature = {
  places: { 'left.social-templates': TemplatesPanel, 'over.social-template': SaveTemplateDialog },
}
