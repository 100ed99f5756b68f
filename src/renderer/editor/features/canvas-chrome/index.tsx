import type { Feature } from '../../registry.ts'
import { attachCanvasChrome } from './attach.ts'
import { ButtonLinksMenu, LinkChip } from './CanvasLinks.tsx'
import { CanvasMenu } from './CanvasMenu.tsx'
import { InlineValueEdit, TitleRename } from './fields.tsx'
import { attachCanvasLinks } from './links.ts'

const Fields = () => (
  <>
    <TitleRename />
    <InlineValueEdit />
    <LinkChip />
    <ButtonLinksMenu />
  </>
)

export const feature: Feature = {
  places: { 'over.canvas-menu': CanvasMenu, 'over.links': Fields },
  attach(ed) {
    const offs = [attachCanvasChrome(ed), attachCanvasLinks(ed)]
    return () => {
      for (const off of offs) off()
    }
  },
}
