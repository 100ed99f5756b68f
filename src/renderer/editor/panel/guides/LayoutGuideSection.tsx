/*
 * Lists the layout guides that the selected layers have in common and writes each edit to all of
 * them. Adding, editing in the list and editing in the popover all make a new array and go through
 * one write function, which wraps the engine call in a labeled edit. A shared grid style takes the
 * place of the list and the "+" button. The open item links a row to the popover.
 */
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { createDefaultLayoutGuide, type LayoutGuide } from '../../../../shared/look/layout-guides.ts'
import { IconButton, isMixed, PanelSection, useT } from '../../../design/index.ts'
import { isEquivalentEngineValue } from '../../controller/canvas-facades.ts'
import { useEditor } from '../../controller/hooks.ts'
import { loadNudgeDistances } from '../../controller/nudge.ts'
import { ItemList, ItemSettingsButtons } from '../ItemList.tsx'
import { useOpenItem } from '../list-entries.ts'
import { commonValue, idsOf } from '../mixed.ts'
import type { SectionProps } from '../places.ts'
import type { ShownFields } from '../shown-fields.ts'
import { AppliedStyle } from '../styles/AppliedStyle.tsx'
import { StylesButton } from '../styles/StylesButton.tsx'
import { commonStyleId } from '../styles/style-slots.ts'
import { GuideSettingsPopover } from './GuideSettingsPopover.tsx'
import { describeGuide, guideKindInfo } from './model.ts'

const NONE: readonly LayoutGuide[] = []
const PICKED_CHANGE: ChangeInfo = { final: true, source: 'pick' }

/** Section for layout guides: the grids, columns and rows that a frame shows on top of its content. */
export function LayoutGuideSection({ nodes }: SectionProps) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const found = commonValue(nodes, (node) => node.layoutGrids ?? NONE, isEquivalentEngineValue)
  const differ = isMixed(found)
  // If the layers differ, this is empty, so adding a guide replaces the guides of all of them with
  // the new one.
  const guides = differ || !found ? NONE : found
  const [open, setOpen, names] = useOpenItem(refs, guides)
  const style = commonStyleId(nodes, 'grid')
  // Layers with different styles don't count as styled, so they still get the list and the "+"
  // button.
  const styled = style !== null && !isMixed(style)
  // The info defaults to a finished change. The popover passes its own, because dragging or typing
  // there can report unfinished ones, and its cancel calls cancelEdit.
  const write = (layoutGrids: readonly LayoutGuide[], label: string, info = PICKED_CHANGE) =>
    ed.edit(label, info, () => ed.engine.setProps(refs, { layoutGrids }))
  const row = (guide: LayoutGuide, index: number) => (
    <ItemSettingsButtons
      icon={guideKindInfo(guide).icon}
      label={t('Layout guide settings')}
      nameLabel={t('Layout guide type')}
      open={open?.index === index}
      onToggle={(anchor) => setOpen(open?.index === index ? null : { index, anchor })}
    >
      {describeGuide(guide)}
    </ItemSettingsButtons>
  )
  const add = () => {
    // The large nudge distance is the size of the new grid. It is loaded if the UI state doesn't
    // have it yet.
    const { big } = ed.ui.get().nudge ?? loadNudgeDistances()
    write([...guides, createDefaultLayoutGuide('GRID', big)], 'Add layout guide')
    // Shows the guides if they were turned off, or the new one would be invisible. Only an
    // explicit false counts as off, so an unset value is left alone.
    if (ed.ui.get().layoutGuides === false) ed.ui.set({ layoutGuides: true })
  }
  // Undefined if the open index is past the end of the list, in which case no popover is shown.
  const opened = open && guides[open.index]
  return (
    <>
      <PanelSection
        title={t('Layout guide')}
        empty={!differ && !styled && guides.length === 0}
        actions={
          <>
            <StylesButton nodes={nodes} slot="grid" />
            {!styled && <IconButton icon="24.plus.small" label={t('Add layout guide')} onClick={add} />}
          </>
        }
      >
        {styled ? (
          <AppliedStyle nodes={nodes} slot="grid" />
        ) : (
          (differ || guides.length > 0) && (
            <ItemList
              items={differ ? null : guides}
              names={names}
              main={row}
              noun="layout guide"
              onWrite={write}
            />
          )
        )}
      </PanelSection>
      {open && opened && (
        <GuideSettingsPopover
          guide={opened}
          anchor={open.anchor}
          onChange={(guide, info) => write(guides.with(open.index, guide), 'Layout guide', info)}
          onCancel={() => ed.cancelEdit()}
          onClose={() => setOpen(null)}
        />
      )}
    </>
  )
}
LayoutGuideSection.shows = {} satisfies ShownFields
