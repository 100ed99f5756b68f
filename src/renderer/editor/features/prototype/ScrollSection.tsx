/*
 * Edits how the selected layers scroll: their position while the parent scrolls and, for frames,
 * their overflow and scrollbar. Values are combined across the selection, so a field can be mixed,
 * and a change is written to all selected layers. The default choices of the selects are stored as
 * null, which is why reading falls back to the same defaults. Color and width of the scrollbar
 * appear only if all layers have it turned on.
 */
import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  IconButton,
  isMixed,
  NumericInput,
  PanelSection,
  Select,
  Switch,
  useT,
} from '../../../design/index.ts'
import { isEquivalentEngineValue } from '../../controller/canvas-facades.ts'
import { useEditor } from '../../controller/hooks.ts'
import { ColorField } from '../../panel/ColorField.tsx'
import { createNumberFieldHandlers, finalChange } from '../../panel/handlers.ts'
import { commonValue, idsOf, mixedNumber } from '../../panel/mixed.ts'
import { DEFAULT_SCROLLBAR_COLOR, OVERFLOW_OPTIONS, SCROLL_POSITIONS, SCROLLBAR_WIDTH } from './options.ts'
import { PanelRows, Row } from './PanelRows.tsx'

interface Props {
  layers: readonly NodeRecord[]
  /**
   * Whether the selection is a single layer directly on the page. The layer then has no parent that scrolls, so the
   * setting for its scroll position is hidden.
   */
  topLevel: boolean
  /**
   * Shows the settings for overflow and scrollbar. `PrototypePanel` passes true only if all
   * selected layers are frames.
   */
  isFrame: boolean
}

export function ScrollSection({ layers, topLevel, isFrame }: Props) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(layers)
  // If the layers differ, the result is a mixed value and not 'NONE', so the scrollbar switch is
  // still shown.
  const overflow = commonValue(layers, ({ scrollDirection }) => scrollDirection ?? 'NONE')
  // With the scrollbar on in one of two layers, the switch shows off, and turning it on writes
  // true to both.
  const scrollbar = layers.every(({ prototypeScrollbar }) => prototypeScrollbar === true)
  return (
    <PanelSection title={t('Scroll behavior')}>
      <PanelRows>
        {!topLevel && (
          <Row label={t('Position')}>
            <Select
              label={t('Position')}
              value={commonValue(layers, ({ scrollBehavior }) => scrollBehavior ?? 'SCROLLS')}
              options={SCROLL_POSITIONS.map(({ value, label }) => ({ value, label: t(label) }))}
              onChange={(value) =>
                ed.setProps(refs, { scrollBehavior: value === 'SCROLLS' ? null : value }, 'Scroll position')
              }
            />
          </Row>
        )}
        {isFrame && (
          <Row label={t('Overflow')}>
            <Select
              label={t('Overflow')}
              value={overflow}
              options={OVERFLOW_OPTIONS.map(({ value, label }) => ({ value, label: t(label) }))}
              onChange={(value) =>
                ed.setProps(refs, { scrollDirection: value === 'NONE' ? null : value }, 'Overflow')
              }
            />
          </Row>
        )}
        {isFrame && overflow !== 'NONE' && (
          <Row label={t('Scrollbar')}>
            <Switch
              label={t('Scrollbar')}
              checked={scrollbar}
              onChange={(on) => ed.setProps(refs, { prototypeScrollbar: on || null }, 'Scrollbar')}
            />
          </Row>
        )}
        {isFrame && overflow !== 'NONE' && scrollbar && <ScrollbarSettings layers={layers} />}
      </PanelRows>
    </PanelSection>
  )
}

/**
 * Used both for picking a color and for going back to the automatic one.
 */
const COLOR_UNDO_LABEL = 'Scrollbar color'

function ScrollbarSettings({ layers }: Pick<Props, 'layers'>) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(layers)
  // Colors are objects, so `isEquivalentEngineValue` decides whether they are equal. A layer
  // without its own color counts as null, so one colored and one automatic layer give a mixed
  // value.
  const color = commonValue(
    layers,
    ({ prototypeScrollbarColor }) => prototypeScrollbarColor ?? null,
    isEquivalentEngineValue,
  )
  // Null for a mixed color as well as for no color, so the label below still has to check `color`
  // to tell 'Mixed' from 'Auto'.
  const own = isMixed(color) ? null : color
  // Spreading null adds nothing, which leaves the default color. An own color overrides the
  // default's fields.
  const shown = { ...DEFAULT_SCROLLBAR_COLOR, ...own }
  // The field's value and its change handlers both use this function, so they agree on the width
  // of a layer that has none stored.
  const width = (node: NodeRecord) => node.prototypeScrollbarWidth ?? SCROLLBAR_WIDTH.default
  return (
    <>
      <div className="prototype-scrollbar-color">
        <ColorField
          label={t('Scrollbar color')}
          color={shown}
          valueLabel={own ? undefined : isMixed(color) ? t('Mixed') : t('Auto')}
          onChange={(next, info) =>
            void ed.edit(COLOR_UNDO_LABEL, info, () =>
              ed.engine.setProps(refs, { prototypeScrollbarColor: next }),
            )
          }
          onCancel={() => ed.cancelEdit()}
        />
        {own && (
          <IconButton
            icon="24.minus.small"
            label={t('Use automatic color')}
            onClick={() =>
              void ed.edit(COLOR_UNDO_LABEL, finalChange('pick'), () =>
                ed.engine.setProps(refs, { prototypeScrollbarColor: null }),
              )
            }
          />
        )}
      </div>
      <Row label={t('Width')}>
        <NumericInput
          label={t('Scrollbar width')}
          value={mixedNumber(layers.map(width))}
          min={SCROLLBAR_WIDTH.min}
          max={SCROLLBAR_WIDTH.max}
          {...createNumberFieldHandlers(
            ed,
            'Scrollbar width',
            refs,
            width,
            (_, value) => ({ prototypeScrollbarWidth: value }),
            (value) => Math.min(SCROLLBAR_WIDTH.max, Math.max(SCROLLBAR_WIDTH.min, value)),
          )}
        />
      </Row>
    </>
  )
}
