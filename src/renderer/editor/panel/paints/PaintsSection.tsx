import type { ReactNode } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { hexToRgba } from '../../../../shared/design/color.ts'
import type { ChangeInfo } from '../../../../shared/design/interaction.ts'
import { tx } from '../../../../shared/i18n/index.ts'
import { paintVariable } from '../../../../shared/variables/records.ts'
import { IconButton, isMixed, PanelSection, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { type Paint, toPicker } from '../../images/paints.ts'
import { refsOf } from '../mixed.ts'
import type { SectionProps } from '../places.ts'
import { moved, useReorder } from '../reorder.ts'
import { AppliedStyle } from '../styles/AppliedStyle.tsx'
import { StylesButton } from '../styles/StylesButton.tsx'
import { sharedStyle } from '../styles/slots.ts'
import type { PaintField } from '../variables/bind.ts'
import { BoundPaintRow } from '../variables/bound.tsx'
import { editedPaint, newPaint, sharedPaints, writePaints } from './edit.ts'
import { PaintRow } from './PaintRow.tsx'
import { useTextColors } from './text-colors.ts'
import '../form.css'

declare module '../places.ts' {
  interface PickTargets {
    /** One paint of the selected layers' fills or strokes. */
    paint: { field: PaintField; index: number }
  }
}

interface PaintsSectionProps extends Pick<SectionProps, 'onPick'> {
  /** English. */
  title: 'Fill' | 'Stroke'
  field: PaintField
  nodes: readonly NodeRecord[]
  /** One layer has several lists: a text with words in colours of their own. */
  differ?: boolean
  /** Further buttons of the head. */
  actions?: ReactNode
  /** Below the list, while there is a paint. */
  children?: ReactNode
}

/** The fills or strokes that the selected layers share, the topmost first. */
export function PaintsSection({
  title,
  field,
  nodes,
  differ,
  onPick,
  actions,
  children,
}: PaintsSectionProps) {
  const t = useT()
  const ed = useEditor()
  const refs = refsOf(nodes)
  const slot = field === 'fillPaints' ? 'fill' : 'stroke'
  const shared = differ ? null : sharedPaints(nodes, field)
  const paints = shared ?? []
  const style = sharedStyle(nodes, slot)
  const styled = style !== null && !isMixed(style)
  const lower = title.toLowerCase()
  const write = (next: readonly Paint[], info?: ChangeInfo, label: string = title) =>
    writePaints(ed, refs, field, next, label, info)
  const set = (index: number, paint: Paint, info?: ChangeInfo) =>
    write(
      paints.map((each, at) => (at === index ? paint : each)),
      info,
    )
  const last = paints.length - 1
  const reorder = useReorder((from, to) => {
    onPick(null)
    write(moved(paints, last - from, last - to), undefined, `Reorder ${lower}s`)
  })
  const filled = paints.length > 0 || shared === null || styled
  return (
    <PanelSection
      title={tx('paint', title)}
      empty={!filled}
      actions={
        <>
          <StylesButton nodes={nodes} slot={slot} />
          {actions}
          {!styled && (
            <IconButton
              icon="24.plus.small"
              label={t(`Add ${lower}`)}
              disabled={refs.length === 0}
              onClick={() =>
                write([...paints, newPaint(field, nodes, paints.length)], undefined, `Add ${lower}`)
              }
            />
          )}
        </>
      }
    >
      {filled && (
        <>
          {styled ? (
            <AppliedStyle nodes={nodes} slot={slot} />
          ) : shared === null ? (
            <p className="panel-list-note">{t('Click + to replace mixed content')}</p>
          ) : (
            paints.length > 0 && (
              <div ref={reorder.container} className="panel-list" data-paints={field}>
                {paints
                  .map((paint, index) => {
                    const row = last - index
                    const hidden = paint.visible === false
                    const pick = (anchor: DOMRect) => onPick({ kind: 'paint', field, index, anchor })
                    return (
                      <div
                        key={index}
                        className="panel-item"
                        data-reorder-row=""
                        data-dim={hidden ? '' : undefined}
                        data-dragging={reorder.dragging === row ? '' : undefined}
                      >
                        {paints.length > 1 && <span className="panel-grip" {...reorder.grip(row)} />}
                        {paint.type === 'SOLID' && paintVariable(paint) ? (
                          <BoundPaintRow {...{ nodes, field, index, paint }} onPick={pick} />
                        ) : (
                          <PaintRow
                            paint={paint}
                            label={title}
                            onPick={pick}
                            onColor={(hex, info, opacity) => {
                              const color = hexToRgba(hex)
                              if (!color) return
                              const next = { ...toPicker(paint), color: { ...color, a: 1 } }
                              if (opacity !== undefined) next.opacity = opacity / 100
                              set(index, editedPaint(paint, next), info)
                            }}
                            onOpacity={(percent, info) =>
                              set(index, { ...paint, opacity: percent / 100 }, info)
                            }
                          />
                        )}
                        <span className="panel-item-actions">
                          <IconButton
                            icon={hidden ? '24.hidden.small' : '24.eye.small'}
                            label={t('Toggle visibility')}
                            onClick={() => set(index, { ...paint, visible: hidden })}
                          />
                          <IconButton
                            icon="24.minus.small"
                            label={t(`Remove ${lower}`)}
                            onClick={() => {
                              onPick(null)
                              write(paints.toSpliced(index, 1), undefined, `Remove ${lower}`)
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
          {children}
        </>
      )}
    </PanelSection>
  )
}

export function FillSection({ paintNodes, onPick }: SectionProps) {
  const { nodes, differ } = useTextColors(paintNodes)
  return <PaintsSection title="Fill" field="fillPaints" nodes={nodes} differ={differ} onPick={onPick} />
}
