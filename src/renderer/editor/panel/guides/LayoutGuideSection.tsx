import { useState } from 'react'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { IconButton, isMixed, PanelSection, useT } from '../../../design/index.ts'
import { sameData } from '../../controller/canvas-facades.ts'
import { useEditor } from '../../controller/hooks.ts'
import { loadNudge } from '../../features/canvas-tools/nudge.ts'
import { mixed, refsOf } from '../mixed.ts'
import type { SectionProps } from '../places.ts'
import { moved, useReorder } from '../reorder.ts'
import { AppliedStyle } from '../styles/AppliedStyle.tsx'
import { StylesButton } from '../styles/StylesButton.tsx'
import { sharedStyle } from '../styles/slots.ts'
import { GuideSettings } from './GuideSettings.tsx'
import { defaultGuide, type Guide, guideInfo, guideLabel } from './model.ts'

const NONE: readonly Guide[] = []
const PICK: ChangeInfo = { final: true, source: 'pick' }

/** Grids, columns and rows that frames lay over their content. */
export function LayoutGuideSection({ nodes }: SectionProps) {
  const t = useT()
  const ed = useEditor()
  const refs = refsOf(nodes)
  const [open, setOpen] = useState<{ index: number; anchor: Element } | null>(null)
  const found = mixed(
    nodes.map((node) => node.layoutGrids ?? NONE),
    sameData,
  )
  const differ = isMixed(found)
  const guides = differ || !found ? NONE : found
  const style = sharedStyle(nodes, 'grid')
  const styled = style !== null && !isMixed(style)
  const write = (layoutGrids: readonly Guide[], label: string, info = PICK) =>
    ed.edit(label, info, () => ed.engine.setProps(refs, { layoutGrids }))
  const replaced = (index: number, guide: Guide) => guides.map((each, at) => (at === index ? guide : each))
  const reorder = useReorder((from, to) => {
    const last = guides.length - 1
    setOpen(null)
    write(moved(guides, last - from, last - to), 'Reorder layout guides')
  })
  const add = () => {
    const { big } = ed.ui.get().nudge ?? loadNudge()
    write([...guides, defaultGuide('GRID', big)], 'Add layout guide')
    if (ed.ui.get().layoutGuides === false) ed.ui.set({ layoutGuides: true })
  }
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
        ) : differ ? (
          <p className="panel-list-note">{t('Click + to replace mixed content')}</p>
        ) : (
          guides.length > 0 && (
            <div ref={reorder.container} className="panel-list">
              {guides
                .map((guide, index) => {
                  const row = guides.length - 1 - index
                  const hidden = guide.visible === false
                  const toggle = (anchor: Element) =>
                    setOpen(open?.index === index ? null : { index, anchor })
                  return (
                    <div
                      key={index}
                      className="panel-item"
                      data-reorder-row=""
                      data-dim={hidden ? '' : undefined}
                      data-dragging={reorder.dragging === row ? '' : undefined}
                    >
                      {guides.length > 1 && <span className="panel-grip" {...reorder.grip(row)} />}
                      <span className="panel-item-main">
                        <IconButton
                          icon={guideInfo(guide).icon}
                          label={t('Layout guide settings')}
                          aria-expanded={open?.index === index}
                          onClick={(event) => toggle(event.currentTarget)}
                        />
                        <button
                          type="button"
                          className="panel-item-name"
                          aria-label={t('Layout guide type')}
                          onClick={(event) =>
                            toggle(event.currentTarget.previousElementSibling ?? event.currentTarget)
                          }
                        >
                          {guideLabel(guide)}
                        </button>
                      </span>
                      <span className="panel-item-actions">
                        <IconButton
                          icon={hidden ? '24.hidden.small' : '24.eye.small'}
                          label={t('Toggle visibility')}
                          onClick={() =>
                            write(replaced(index, { ...guide, visible: hidden }), 'Layout guide')
                          }
                        />
                        <IconButton
                          icon="24.minus.small"
                          label={t('Remove layout guide')}
                          onClick={() => {
                            setOpen(null)
                            write(guides.toSpliced(index, 1), 'Remove layout guide')
                          }}
                        />
                      </span>
                    </div>
                  )
                })
                .reverse()}
              {reorder.line !== null && <span className="panel-drop-line" style={{ top: reorder.line }} />}
            </div>
          )
        )}
      </PanelSection>
      {open && opened && (
        <GuideSettings
          guide={opened}
          anchor={open.anchor}
          onChange={(guide, info) => write(replaced(open.index, guide), 'Layout guide', info)}
          onCancel={() => ed.cancelEdit()}
          onClose={() => setOpen(null)}
        />
      )}
    </>
  )
}
