/*
 * Draws the padding inputs for the selected frames in one of three arrangements, chosen by local
 * state: `merged` wins over `individual`, and with neither set there is one field for each pair of
 * opposite sides. All arrangements use the same `PaddingField`, which a `FieldSpec` tells which
 * sides to show, highlight and write. A press with Cmd or Ctrl on a field, or such a click on the
 * toggle, switches to the merged field. That field lasts until focus leaves it, except while its
 * variable picker is open.
 */
import { type PointerEvent, useEffect, useRef, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import type { VariableField as FieldName } from '../../../../shared/schema/index.ts'
import {
  type IconName,
  MIXED,
  NumericInput,
  PropertyRow,
  ToggleIconButton,
  useT,
} from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { writeLayerFields } from '../handlers.ts'
import { idsOf } from '../mixed.ts'
import { createDisplayedNumberReader, type ShownFields } from '../shown-fields.ts'
import { VariableBindableField } from '../VariableBindableField.tsx'
import {
  createPaddingHandlers,
  displayedPadding,
  implicitPaddingOf,
  type PaddingSide,
  paddingAt,
  paddingHighlightMask,
  parsePaddingList,
  toPaddingFields,
} from './padding.ts'
import type { Highlight } from './spacing-highlight.ts'

/**
 * `sides` drives the number that is shown and written, and `bound` drives the variable binding, so
 * both must name the same sides. `label` is also the React key of a cell and has to be unique
 * within its row.
 */
interface FieldSpec {
  sides: readonly PaddingSide[]
  icon: IconName
  label: string
  bound: readonly FieldName[]
}

const PAIR_FIELDS: readonly FieldSpec[] = [
  {
    sides: ['left', 'right'],
    icon: '24.al.padding-horizontal',
    label: 'Horizontal padding',
    bound: ['STACK_PADDING_LEFT', 'STACK_PADDING_RIGHT'],
  },
  {
    sides: ['top', 'bottom'],
    icon: '24.al.padding-vertical',
    label: 'Vertical padding',
    bound: ['STACK_PADDING_TOP', 'STACK_PADDING_BOTTOM'],
  },
]
/**
 * The order matters: the first two entries form the upper row and the rest the lower one, so left
 * is above right and top is above bottom.
 */
const SINGLE_FIELDS: readonly FieldSpec[] = [
  { sides: ['left'], icon: '24.al.padding-left', label: 'Left padding', bound: ['STACK_PADDING_LEFT'] },
  { sides: ['top'], icon: '24.al.padding-top', label: 'Top padding', bound: ['STACK_PADDING_TOP'] },
  { sides: ['right'], icon: '24.al.padding-right', label: 'Right padding', bound: ['STACK_PADDING_RIGHT'] },
  {
    sides: ['bottom'],
    icon: '24.al.padding-bottom',
    label: 'Bottom padding',
    bound: ['STACK_PADDING_BOTTOM'],
  },
]
/**
 * The sides are in the order of a typed list: "1, 2, 3, 4" sets top, right, bottom and left.
 */
const ALL_SIDES_FIELD: FieldSpec = {
  sides: ['top', 'right', 'bottom', 'left'],
  icon: '24.al.padding-sides',
  label: 'Padding',
  bound: ['STACK_PADDING_TOP', 'STACK_PADDING_RIGHT', 'STACK_PADDING_BOTTOM', 'STACK_PADDING_LEFT'],
}

/** Fields for a frame's padding: one for each pair of opposite sides, one for each side, or one for all sides. */
export function PaddingRows({ nodes, highlight }: { nodes: readonly NodeRecord[]; highlight: Highlight }) {
  const t = useT()
  // Ctrl or Cmd presses and blur leave this unchanged, so closing the merged field brings back the
  // arrangement that was there before.
  const [individual, setIndividual] = useState(false)
  const [merged, setMerged] = useState(false)
  // Whether the variable picker of the merged field is open. Focus may move to the picker, and
  // without this flag that blur would remove the field the picker belongs to.
  const [picking, setPicking] = useState(false)
  const area = useRef<HTMLSpanElement>(null)
  // The merged field closes on blur, so it must get the focus as soon as it is rendered. Otherwise
  // no blur would come to close it.
  useEffect(() => {
    if (merged) area.current?.querySelector('input')?.focus()
  }, [merged])

  const toggle = (
    <ToggleIconButton
      icon="24.al.padding-individual"
      label={t('Individual padding')}
      pressed={individual && !merged}
      onClick={(event) => {
        if (event.metaKey || event.ctrlKey) return setMerged(!merged)
        setMerged(false)
        setIndividual(!individual)
      }}
    />
  )
  if (merged)
    return (
      <PropertyRow label={t('Padding')} span={2} action={toggle}>
        <span
          ref={area}
          className="design-fill"
          onBlur={(event) => {
            // Blur events bubble in React, so this also runs when focus moves between elements
            // inside the span. `relatedTarget` is null if nothing else gets the focus, and the
            // field then closes too.
            if (!picking && !event.currentTarget.contains(event.relatedTarget)) setMerged(false)
          }}
        >
          <PaddingField
            nodes={nodes}
            spec={ALL_SIDES_FIELD}
            highlight={highlight}
            picking={picking}
            onPicking={(open) => {
              setPicking(open)
              // The blur that happened while the picker was open was ignored, so the check is made
              // up for here: the field stays only if focus is back inside it.
              if (!open && !area.current?.contains(document.activeElement)) setMerged(false)
            }}
          />
        </span>
      </PropertyRow>
    )
  // Attached to the capture phase, so it runs before the input's own handlers, and stopping the
  // event keeps the press from starting an edit or a drag there. Other buttons and presses without
  // a modifier pass through untouched.
  const merge = (event: PointerEvent) => {
    if (event.button !== 0 || !(event.metaKey || event.ctrlKey)) return
    event.preventDefault()
    event.stopPropagation()
    setMerged(true)
  }
  const cell = (spec: FieldSpec) => (
    <span key={spec.label} className="design-cell" onPointerDownCapture={merge}>
      <PaddingField nodes={nodes} spec={spec} highlight={highlight} />
    </span>
  )
  if (!individual)
    return (
      <PropertyRow label={t('Padding')} action={toggle}>
        {PAIR_FIELDS.map(cell)}
      </PropertyRow>
    )
  return (
    <>
      <PropertyRow label={t('Padding')} action={toggle}>
        {SINGLE_FIELDS.slice(0, 2).map(cell)}
      </PropertyRow>
      <PropertyRow>{SINGLE_FIELDS.slice(2).map(cell)}</PropertyRow>
    </>
  )
}
const paddingShown = (side: PaddingSide) => createDisplayedNumberReader((node) => paddingAt(node, side))
/**
 * The right and bottom readers are listed under two fields each, because those sides fall back to
 * the horizontal or vertical padding when they have no value of their own. A change of
 * `stackVerticalPadding` can therefore alter both top and bottom.
 */
const [rightLook, bottomLook] = [paddingShown('right'), paddingShown('bottom')]
PaddingRows.shows = {
  stackHorizontalPadding: [paddingShown('left'), rightLook],
  stackVerticalPadding: [paddingShown('top'), bottomLook],
  stackPaddingRight: [rightLook],
  stackPaddingBottom: [bottomLook],
} satisfies ShownFields

interface PaddingFieldProps {
  nodes: readonly NodeRecord[]
  spec: FieldSpec
  highlight: Highlight
  /**
   * Passed for the merged field alone. The other fields leave both out, so their `open` is
   * undefined and the optional call does nothing.
   */
  picking?: boolean
  onPicking?: (open: boolean) => void
}

function PaddingField({ nodes, spec, highlight, picking, onPicking }: PaddingFieldProps) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  // Holds a number if the sides agree, a text such as "19, 22" if they differ, or neither if the
  // frames differ, which shows as mixed.
  const shown = displayedPadding(nodes, spec.sides)
  const { onFocusChange, ...hover } = highlight(paddingHighlightMask(spec.sides))
  // Returns whether the text was taken as a list. A single number such as "12" is no list for two
  // sides, so the result is false and nothing is written.
  const typeList = (text: string) => {
    const padding = parsePaddingList(text, spec.sides)
    if (!padding) return false
    // Typed sides override the frame's own ones: "19, 22" in the horizontal field replaces left
    // and right, while top and bottom come from each frame separately.
    ed.batch('Padding', () =>
      writeLayerFields(ed, refs, (node) => toPaddingFields({ ...implicitPaddingOf(node), ...padding })),
    )
    return true
  }
  return (
    <VariableBindableField
      nodes={nodes}
      fields={spec.bound}
      prefix={spec.icon}
      open={picking}
      onOpenChange={(anchor) => onPicking?.(anchor !== null)}
    >
      <NumericInput
        label={t(spec.label)}
        prefix={spec.icon}
        min={0}
        value={'value' in shown ? shown.value : MIXED}
        displayText={'text' in shown ? shown.text : undefined}
        onText={typeList}
        onFocusChange={onFocusChange}
        onFocus={() => onFocusChange(true)}
        onBlur={() => onFocusChange(false)}
        {...hover}
        {...createPaddingHandlers(ed, refs, spec.sides)}
      />
    </VariableBindableField>
  )
}
