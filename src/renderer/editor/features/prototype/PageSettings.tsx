/*
 * Edits what belongs to the prototype as a whole. Device and background are properties of the page
 * node, while each flow is stored on its first frame and only collected here into a sorted list.
 * The device is one object, so its controls rebuild it from the current one and decide which
 * fields survive. Dragging a flow changes the position keys that the list is sorted by, and not
 * the order of the frames.
 */
import { DEVICE_MODELS, DEVICE_PRESETS, findDevicePreset } from '../../../../shared/prototype/devices.ts'
import { keyBetween, type PrototypeDevice } from '../../../../shared/schema/index.ts'
import { IconButton, NumericInput, PanelSection, Select, useT } from '../../../design/index.ts'
import { useEditor, useNodes } from '../../controller/hooks.ts'
import { ColorField } from '../../panel/ColorField.tsx'
import { useReorder } from '../../panel/reorder.ts'
import type { PageFrame } from './destinations.ts'
import { PanelRows, Row } from './PanelRows.tsx'

/** The default colour behind a prototype. */
const DEFAULT_BACKGROUND = { r: 0x1e / 255, g: 0x1e / 255, b: 0x1e / 255, a: 1 }
/**
 * Used when a custom size is chosen without a previous one, and for a side that has no stored
 * value.
 */
const DEFAULT_CUSTOM_SIZE = { x: 375, y: 812 }
const MAX_DEVICE_SIDE = 10_000

/**
 * Prototype settings of the page, shown while no layer is selected: the device, the background colour, and the list of
 * flows.
 */
export function PageSettings({ page, frames }: { page: string; frames: readonly PageFrame[] }) {
  const t = useT()
  const ed = useEditor()
  const [node] = useNodes([page])
  const device = node?.prototypeDevice
  const type = device?.type ?? 'NONE'
  // If a stored preset isn't found, the device select has no value and shows the stored identifier
  // as its placeholder. The select for models is then hidden.
  const found = type === 'PRESET' ? findDevicePreset(device?.presetIdentifier) : null
  const models = found ? (DEVICE_MODELS[found.preset[0]] ?? []) : []
  const write = (next: PrototypeDevice | null, label = 'Prototype device') =>
    ed.setProps([page], { prototypeDevice: next }, label)
  // Builds the device for a preset. Without a given model, it takes the device's first one; the
  // identifier is then `id_model`, or just `id` for a device without models. `id` must be a known
  // preset, because the lookup's result isn't checked.
  const preset = (id: string, model = DEVICE_MODELS[id]?.[0]?.[0]): PrototypeDevice => {
    const [, , x, y] = findDevicePreset(id)!.preset
    const next = { type: 'PRESET', presetIdentifier: model ? `${id}_${model}` : id, size: { x, y } } as const
    // keep the rotation only if both devices have the same usual orientation, so that a phone in landscape mode doesn't
    // turn a laptop on its side
    const before = device?.size
    // For example, going from 375 × 812 to 390 × 844 keeps the rotation, since both are upright.
    // Going to 1440 × 900 starts from `next` alone, without a rotation. The stored size is the
    // preset's own, whether the device is turned or not.
    return before && before.x > before.y === x > y ? { ...device, ...next } : next
  }
  // Only the custom size takes over the previous size, so a user can start from a preset's
  // measurements. The rotation isn't carried over to it.
  const choose = (value: string) => {
    if (value === 'NONE') write(null)
    else if (value === 'PRESENTATION') write({ type: 'PRESENTATION' })
    else if (value === 'CUSTOM') write({ type: 'CUSTOM', size: device?.size ?? DEFAULT_CUSTOM_SIZE })
    else write(preset(value))
  }
  // A change to one side keeps the other. If the other was never stored, the default fills it in,
  // so the written size always has both: a width of 500 alone becomes 500 × 812.
  const size = (axis: 'x' | 'y') => (
    <NumericInput
      label={axis === 'x' ? t('Device width') : t('Device height')}
      prefix={axis === 'x' ? 'W' : 'H'}
      value={device?.size?.[axis] ?? DEFAULT_CUSTOM_SIZE[axis]}
      min={1}
      max={MAX_DEVICE_SIDE}
      precision={0}
      onChange={(value, info) =>
        void ed.edit('Prototype device', info, () =>
          ed.engine.setProps([page], {
            prototypeDevice: { ...device, size: { ...DEFAULT_CUSTOM_SIZE, ...device?.size, [axis]: value } },
          }),
        )
      }
      onCancel={() => ed.cancelEdit()}
    />
  )
  const turned = device?.rotation === 'CCW_90'
  // `filter` makes a new array, so sorting it leaves the `frames` prop as it is. Flows without a
  // position key come first.
  const flows = frames
    .filter(({ flow }) => flow)
    .sort((a, b) => ((a.flow?.position ?? '') < (b.flow?.position ?? '') ? -1 : 1))
  // `to` counts in the list without the moved flow. With keys a, b and c, moving the first flow to
  // the end means `to` = 2: `rest` is b and c, so the new key must follow c.
  const reorder = useReorder((from, to) => {
    const rest = flows.toSpliced(from, 1)
    const moved = flows[from]
    // Because `to` counts without the moved flow, an equal `from` and `to` means that it stays
    // where it was.
    if (!moved || from === to) return
    // An empty string stands for the start of the list, and null in the next line for its end.
    const before = rest[to - 1]?.flow?.position ?? ''
    const after = rest[to]?.flow?.position ?? null
    // in files from other programs, several flows can have the same position key; give all of them new keys then
    if (after !== null && after <= before) {
      // No key fits between two equal or descending ones. The whole list is therefore numbered
      // afresh in its new order, each key following the one before, in one batch.
      const all = rest.toSpliced(to, 0, moved)
      let last = ''
      ed.batch('Reorder flows', () => {
        for (const { guid, flow } of all) {
          last = keyBetween(last, null, 'LOW')
          ed.engine.setProps([guid], { prototypeStartingPoint: { ...flow, position: last } })
        }
      })
      return
    }
    // Normally only the moved flow needs a new key, so the other frames aren't written.
    const position = keyBetween(before, after)
    ed.setProps([moved.guid], { prototypeStartingPoint: { ...moved.flow, position } }, 'Reorder flows')
  })
  return (
    <>
      <PanelSection
        title={t('Device')}
        actions={
          (type === 'PRESET' || type === 'CUSTOM') && (
            <IconButton
              icon="24.redo"
              label={turned ? t('Turn upright') : t('Turn sideways')}
              onClick={() => write({ ...device, rotation: turned ? 'NONE' : 'CCW_90' }, 'Turn device')}
            />
          )
        }
      >
        <PanelRows>
          <Select
            label={t('Device')}
            value={type === 'PRESET' ? (found?.preset[0] ?? null) : type}
            placeholder={device?.presetIdentifier ?? ''}
            options={[
              { value: 'NONE', label: t('No device') },
              { value: 'PRESENTATION', label: t('Presentation') },
              { value: 'CUSTOM', label: t('Custom size') },
              ...DEVICE_PRESETS.flatMap(({ header, items }) => [
                { header: t(header) },
                ...items.map(([value, label]) => ({ value, label })),
              ]),
            ]}
            onChange={choose}
          />
          {found && models.length > 1 && (
            <Row label={t('Model')}>
              <Select
                label={t('Model')}
                value={found.model}
                options={models.map(([value, label]) => ({ value, label: t(label) }))}
                onChange={(model) => write(preset(found.preset[0], model))}
              />
            </Row>
          )}
          {type === 'CUSTOM' && (
            <div className="prototype-pair">
              {size('x')}
              {size('y')}
            </div>
          )}
        </PanelRows>
      </PanelSection>
      <PanelSection title={t('Background')}>
        <PanelRows>
          <ColorField
            label={t('Prototype background')}
            color={{ ...DEFAULT_BACKGROUND, ...node?.prototypeBackgroundColor }}
            onChange={(color, info) =>
              void ed.edit('Prototype background', info, () =>
                ed.engine.setProps([page], { prototypeBackgroundColor: color }),
              )
            }
            onCancel={() => ed.cancelEdit()}
          />
        </PanelRows>
      </PanelSection>
      <PanelSection title={t('Flows')} empty={flows.length === 0}>
        {flows.length > 0 && (
          <div ref={reorder.container} className="panel-list">
            {flows.map(({ guid, name, flow }, row) => (
              <div
                key={guid}
                className="panel-item"
                data-reorder-row=""
                data-dragging={reorder.dragging === row ? '' : undefined}
              >
                <button
                  type="button"
                  className="prototype-interaction"
                  onClick={() => ed.engine.setSelection([guid])}
                >
                  <span className="prototype-trigger">{flow?.name || t('Flow')}</span>
                  <span className="prototype-target">{name || t('Frame')}</span>
                </button>
                {flows.length > 1 && <span className="panel-grip" {...reorder.grip(row)} />}
              </div>
            ))}
            {reorder.line !== null && <span className="panel-drop-line" style={{ top: reorder.line }} />}
          </div>
        )}
      </PanelSection>
    </>
  )
}
