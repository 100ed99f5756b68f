/*
 * Edits one variable's value in one mode. `ValuePopover` looks up the variable, reads its value
 * for that mode and renders one of three bodies: a variable list for an alias, a colour picker or
 * an easing form. The colour and easing bodies keep no copy of the value: each change goes up
 * through a callback to `setVariableValue`, and the result comes back down as a prop. They appear
 * only if the value is a literal that passes the type guard for the requested kind.
 */
import { useState } from 'react'
import {
  DEFAULT_KEYFRAME_EASING,
  EASING_LABELS,
  type Easing,
  type EasingName,
  formatCustomEasing,
  isEasing,
  MOTION_EASING_TYPES,
} from '../../../../shared/motion/easing.ts'
import type { Color } from '../../../../shared/schema/index.ts'
import { type ChangeInfo, ColorPicker, Popover, Select, TextInput, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { mostUsedPageColors } from '../../panel/colors/collect-colors.ts'
import { isColor } from '../../panel/variables/asset-icons.tsx'
import { VariableList } from '../../panel/variables/VariableList.tsx'
import { VariablePicker } from '../../panel/variables/VariablePicker.tsx'
import { type EditorVariable, type Literal, setVariableValue, valueInMode } from '../../variables/index.ts'
import { type CellPosition, useVariablesWindow } from './window-model.ts'

interface ValuePopoverProps extends CellPosition {
  kind: 'alias' | 'color' | 'easing'
  anchor: DOMRect
  onClose: () => void
}

/**
 * The popover for one value in the table: a colour picker, an easing editor, or a list of variables to use as an alias.
 */
export function ValuePopover({ kind, variable: id, mode, anchor, onClose }: ValuePopoverProps) {
  const { ed, assets, collection } = useVariablesWindow()
  const variable = assets.lookup.variable(id)
  if (!variable || !collection) return null
  const value = valueInMode(variable, mode, collection)
  // The alias list and the list inside the colour picker share this callback, so a pick in either
  // one stores the target's id for the same variable and mode.
  const alias = (target: EditorVariable) => setVariableValue(ed, id, mode, { kind: 'alias', id: target.id })
  if (kind === 'alias')
    return (
      <VariablePicker
        anchor={anchor}
        onClose={onClose}
        placement="bottom-start"
        title="Create alias"
        types={[variable.type]}
        except={id}
        current={value.kind === 'alias' ? value.id : null}
        onPick={alias}
      />
    )
  // An alias has no literal, so a colour or easing popover on an aliased value falls through to
  // the final `null`. That also applies once the user picks an alias inside the colour picker.
  const literal = value.kind === 'literal' ? value.value : null
  if (kind === 'color' && isColor(literal))
    return (
      <ColorPopover
        anchor={anchor}
        onClose={onClose}
        variable={id}
        color={literal}
        onChange={(next, info) => setVariableValue(ed, id, mode, { kind: 'literal', value: next }, info)}
        onAlias={alias}
      />
    )
  if (kind === 'easing' && isEasing(literal))
    return (
      <EasingPopover
        anchor={anchor}
        onClose={onClose}
        value={literal}
        onChange={(next) => setVariableValue(ed, id, mode, { kind: 'literal', value: next as Literal })}
      />
    )
  return null
}

interface ColorPopoverProps {
  variable: string
  anchor: DOMRect
  onClose: () => void
  color: Color
  onChange: (color: Color, info: ChangeInfo) => void
  onAlias: (target: EditorVariable) => void
}

/**
 * The picker keeps opacity apart from the colour, while a variable stores it as the alpha. A
 * colour with `a: 0.4` goes in as `a: 1` with opacity 0.4, and a change puts the opacity back into
 * `a`. A missing alpha or opacity counts as 1.
 */
function ColorPopover({ anchor, onClose, variable, color, onChange, onAlias }: ColorPopoverProps) {
  const t = useT()
  const ed = useEditor()
  // The initializer runs once per mount, so the swatches stay the same while the user tries out
  // colours.
  const [documentColors] = useState(() => mostUsedPageColors(ed))
  return (
    <ColorPicker
      anchor={anchor}
      onClose={onClose}
      documentColors={documentColors}
      plain
      placement="bottom-start"
      value={{ type: 'SOLID', color: { ...color, a: 1 }, opacity: color.a ?? 1 }}
      libraries={
        <VariableList
          label={t('Create alias')}
          types={['COLOR']}
          except={variable}
          onPick={onAlias}
          onDone={onClose}
        />
      }
      onChange={({ color: next = color, opacity = 1 }, info) => onChange({ ...next, a: opacity }, info)}
      onCancel={() => ed.cancelEdit()}
    />
  )
}

interface EasingPopoverProps {
  anchor: DOMRect
  onClose: () => void
  value: Easing
  onChange: (value: Easing) => void
}

/**
 * Gives the easing to store when the user picks a type. The two custom types need numbers to start
 * from, and the others consist of their type alone.
 */
const defaultEasingOf = (type: EasingName): Easing =>
  type === 'CUSTOM_CUBIC_BEZIER'
    ? DEFAULT_KEYFRAME_EASING
    : type === 'CUSTOM_SPRING'
      ? { type, easingFunctionSpring: { bounce: 0.25 } }
      : { type }

/**
 * Parses the numbers that the user typed for a custom easing: one for the bounce of a spring, four for a Bézier curve.
 * Returns null if they are invalid.
 */
function parseEasingNumbers({ type }: Easing, text: string): Easing | null {
  // `Number('')` is 0, so an empty part is turned into `NaN` by hand. Without that, "0.4,,0.2,1"
  // would pass as a curve with a zero in it.
  const numbers = text.split(',').map((part) => (part.trim() ? Number(part) : Number.NaN))
  if (!numbers.every(Number.isFinite)) return null
  // The zeros only fill in for absent entries. The length checks below reject a list that is too
  // short, so they never end up in a result.
  const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = numbers
  if (type === 'CUSTOM_SPRING')
    return numbers.length === 1 && x1 >= 0 && x1 <= 1 ? { type, easingFunctionSpring: { bounce: x1 } } : null
  // Only the x values of a Bézier curve are limited to 0–1, because x is time. The y values may
  // lie outside, so "0.3, 1.5, 0.6, 1" is accepted and overshoots.
  const inTime = (x: number) => x >= 0 && x <= 1
  return numbers.length === 4 && inTime(x1) && inTime(x2)
    ? { type, easingFunctionCubicBezier: { x1, y1, x2, y2 } }
    : null
}

function EasingPopover({ anchor, onClose, value, onChange }: EasingPopoverProps) {
  const t = useT()
  const numbers = formatCustomEasing(value)
  return (
    <Popover anchor={anchor} onClose={onClose} width={240} placement="bottom-start" title={t('Easing')}>
      <div className="variables-form">
        <Select
          label={t('Easing')}
          value={value.type}
          options={MOTION_EASING_TYPES.map((type) => ({ value: type, label: t(EASING_LABELS[type]) }))}
          onChange={(type) => onChange(defaultEasingOf(type))}
        />
        {numbers !== null && (
          <TextInput
            label={value.type === 'CUSTOM_SPRING' ? t('Bounce') : t('Curve')}
            value={numbers}
            onCommit={(text) => {
              // Invalid text changes nothing: the variable keeps its last valid easing.
              const next = parseEasingNumbers(value, text)
              if (next) onChange(next)
            }}
          />
        )}
      </div>
    </Popover>
  )
}
