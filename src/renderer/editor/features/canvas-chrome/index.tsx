/*
 * Registers the canvas menu and the fields, chips and link menus over the canvas, and connects the
 * engine and pointer listeners that fill the UI state they render from.
 */
import type { Feature } from '../../registry.ts'
import { handleCanvasUiRequests } from './attach.ts'
import { CanvasContextMenu } from './CanvasContextMenu.tsx'
import { ButtonLinksMenu, HoveredLinkChip } from './CanvasLinks.tsx'
import { InlineSpacingField, TitleRenameField } from './fields.tsx'
import { attachCanvasLinksAndButtons } from './links.ts'

const Fields = () => (
  <>
    <TitleRenameField />
    <InlineSpacingField />
    <HoveredLinkChip />
    <ButtonLinksMenu />
  </>
)

export const feature: Feature = {
  places: { 'over.canvas-menu': CanvasContextMenu, 'over.links': Fields },
  attach(ed) {
    const offs = [handleCanvasUiRequests(ed), attachCanvasLinksAndButtons(ed)]
    // Detaching must end both sets of listeners.
    return () => {
      for (const off of offs) off()
    }
  },
}
