/*
 * Shows the animations of the selected layer as rows that can be opened, with one menu for
 * animation styles and one for single animations. The menus also work for several layers, but rows
 * only appear for one. Highlighting a style starts a preview on the selected layers, and choosing
 * an entry stops that preview before the document is changed. Which row is open is kept in the
 * timeline host's state rather than in the component, so other parts of the editor can open or
 * close a row.
 */
import { useEffect, useMemo } from 'react'
import type { NodeRecord } from '../../../../../../engine/index.ts'
import { ANIMATION_STYLES } from '../../../../../shared/motion/animation-styles.ts'
import type { CustomAnimationStyle } from '../../../../../shared/motion/custom-animation-styles.ts'
import {
  ANIMATION_PRESETS,
  findPreset,
  isPresetAllowed,
  type PresetTarget,
} from '../../../../../shared/motion/presets.ts'
import type { AnimationClip } from '../../../../../shared/motion/timeline-model.ts'
import { Icon, IconButton, MenuButton, type MenuEntry, PanelSection, useT } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useDocumentVersion, useEditor } from '../../../controller/hooks.ts'
import { idsOf } from '../../../panel/mixed.ts'
import { isInsideInstance } from '../../../panel/sections.ts'
import {
  addAnimation,
  applyAnimationStyle,
  createCustomStyle,
  detachStyle,
  editAnimation,
  listCustomStyles,
  presetTargetOf,
  removeAnimations,
  removeCustomStyle,
  stylePreviewOf,
  updateCustomStyle,
} from '../../../timeline/animation-styles.ts'
import { motionHostOf } from '../../../timeline/motion-host.ts'
import { ClipSettings } from './ClipSettings.tsx'
import { useMotionUiState, useTimelineModel } from './motion-hooks.ts'
import './motion.css'

type T = ReturnType<typeof useT>

/** Returns the menu entries for the file's own animation styles: to apply, create, update and delete them. */
function customStyleMenuEntries(
  t: T,
  styles: readonly CustomAnimationStyle[],
  hasLayerAnimations: boolean,
): MenuEntry[] {
  // Without custom styles, both the header and the submenu for editing are left out, and only the
  // entry for creating a style remains. A style without templates is still listed, but can't be
  // chosen.
  const own: MenuEntry[] = styles.length
    ? [
        { header: t('Custom styles') },
        ...styles.map(({ id, name, templates }) => ({
          id: `style|${id}`,
          label: name,
          disabled: !templates.length,
        })),
      ]
    : []
  // Every id has the form `verb|style id`, which `runStyleMenuItem` takes apart again. Style ids
  // must therefore not contain a bar themselves.
  const edit: MenuEntry[] = styles.length
    ? [
        {
          id: 'edit|',
          label: t('Edit animation styles'),
          items: styles.map(({ id, name }) => ({
            id: `edit|${id}`,
            label: name,
            items: [
              { id: `update|${id}`, label: t('Update from selection'), disabled: !hasLayerAnimations },
              { id: `delete|${id}`, label: t('Delete style') },
            ],
          })),
        },
      ]
    : []
  return [
    '-',
    ...own,
    { id: 'create|', label: t('Create animation style'), disabled: !hasLayerAnimations },
    ...edit,
  ]
}

/**
 * Carries out the chosen entry of the style menu. An id with a bar is split into verb and style:
 * `update|7` updates style `7`, and `create|` has an empty style that isn't used. An id without a
 * bar is the key of a built-in style and is applied just like `style|7`.
 */
function runStyleMenuItem(
  ed: EditorController,
  itemId: string,
  layerIds: readonly string[],
  targets: readonly PresetTarget[],
  clips: readonly AnimationClip[],
) {
  // The chosen entry was usually highlighted just before, so its preview may still be running. It
  // has to end before the document is edited.
  stylePreviewOf(ed).stop()
  const [verb, style = ''] = itemId.includes('|') ? itemId.split('|') : ['style', itemId]
  if (verb === 'create') createCustomStyle(ed, clips)
  else if (verb === 'update') updateCustomStyle(ed, style, clips)
  else if (verb === 'delete') removeCustomStyle(ed, style)
  else applyAnimationStyle(ed, style, layerIds, targets)
}

/** The Design tab's section with a layer's animations, and menus for adding more. */
export function AnimationsSection({ nodes }: { nodes: readonly NodeRecord[] }) {
  const t = useT()
  const ed = useEditor()
  const model = useTimelineModel()
  const { selectedClip } = useMotionUiState()
  // The version isn't used inside the `useMemo` callback. It is a dependency so that the list is
  // read again after the document changes, because `ed` stays the same object.
  const steps = useDocumentVersion(0)
  const styles = useMemo(() => listCustomStyles(ed), [ed, steps])
  const preview = stylePreviewOf(ed)
  // `preview.stop` is returned as the effect's cleanup, so a running preview ends when the section
  // disappears, for example because the selection changed. It is passed without its object and
  // must work without `this`.
  useEffect(() => preview.stop, [preview])
  // All hooks are called above this point, because the section may return early below and React
  // needs the same hooks in each render.
  const refs = idsOf(nodes)
  // layers inside instances play the animations of their main component and can't have others
  if (!model || refs.includes(model.root) || nodes.every(isInsideInstance)) return null
  const targets = nodes.map(presetTargetOf)
  const layerOf = (node: string | undefined) => model.layers.find((layer) => layer.node === node)
  // The animations of the first selected layer, even if several are selected. Creating or updating
  // a custom style takes its content from these.
  const own = layerOf(refs[0])?.clips ?? []
  // Rows are only shown for a single layer. They are listed in reverse from a copy, because
  // `reverse` would otherwise reorder the model's own array.
  const clips = refs.length === 1 ? own : []
  // One layer of another type is enough to remove the styles for text only from the menu.
  const allText = targets.every(({ type }) => type === 'TEXT')
  const entries: MenuEntry[] = [
    ...ANIMATION_STYLES.filter(({ textOnly }) => !textOnly || allText).map(({ key, name }) => ({
      id: key,
      label: t(name),
    })),
    ...customStyleMenuEntries(t, styles, own.length > 0),
  ]
  const add = (key: string) => {
    const made = addAnimation(ed, key, refs)
    // A single new animation is opened right away, since its row compares its id with
    // `selectedClip`. With several layers there are no rows to open, so nothing is selected if
    // several animations were made.
    if (made.length === 1) motionHostOf(ed).set({ selectedClip: made[0] })
  }
  return (
    <PanelSection
      title={t('Animations')}
      empty={!clips.length}
      actions={
        <>
          <MenuButton
            label={t('Animation styles')}
            tooltip={t('Animations')}
            align="end"
            className="ds-icon-button"
            entries={entries}
            onHighlight={(id) => {
              // Built-in styles have ids without a bar. For custom styles, `slice(6)` cuts off the
              // six characters of `style|`. Highlighting any other entry, or none, ends the
              // preview.
              if (id && !id.includes('|')) preview.start(id, refs, targets)
              else if (id?.startsWith('style|')) preview.start(id.slice(6), refs, targets)
              else preview.stop()
            }}
            onSelect={(id) => runStyleMenuItem(ed, id, refs, targets, own)}
          >
            <Icon name="24.styles" />
          </MenuButton>
          <MenuButton
            label={t('Add animation')}
            align="end"
            className="ds-icon-button"
            entries={ANIMATION_PRESETS.map((preset) => ({
              id: preset.key,
              label: t(preset.name),
              disabled: !isPresetAllowed(preset, targets),
            }))}
            onSelect={add}
          >
            <Icon name="24.plus.small" />
          </MenuButton>
        </>
      }
    >
      {clips.length > 0 && (
        <div className="motion-clips">
          {[...clips].reverse().map((clip) => (
            <ClipRow
              key={clip.id}
              clip={clip}
              layer={refs[0]!}
              target={targets[0]!}
              open={selectedClip === clip.id}
              styles={styles}
            />
          ))}
        </div>
      )}
    </PanelSection>
  )
}

interface RowProps {
  clip: AnimationClip
  /**
   * The id of the only selected layer, which the clip belongs to.
   */
  layer: string
  target: PresetTarget
  /**
   * Derived from the host's `selectedClip`, so opening one row closes the previous one.
   */
  open: boolean
  /**
   * The file's own styles, needed to find the name of a style that isn't built in.
   */
  styles: readonly CustomAnimationStyle[]
}

/**
 * Clicking the head opens or closes the settings. Both also reset `clipEasing`, so that no easing
 * page stays chosen for an animation whose row was just toggled.
 */
function ClipRow({ clip, layer, target, open, styles }: RowProps) {
  const t = useT()
  const ed = useEditor()
  const host = motionHostOf(ed)
  const { style, disabled } = clip
  const known = ANIMATION_STYLES.find(({ key }) => key === style?.key)
  // Names of built-in styles are translated, names of custom styles are shown as they were
  // entered. If the style is in neither list, the name is undefined and left out, but the button
  // for detaching remains.
  const styleName = known ? t(known.name) : styles.find(({ id }) => id === style?.key)?.name
  return (
    <div className="motion-clip" data-dim={disabled ? '' : undefined} data-open={open ? '' : undefined}>
      <div className="motion-clip-head">
        <button
          type="button"
          aria-label={t('Animation settings')}
          aria-expanded={open}
          onClick={() => host.set({ selectedClip: open ? null : clip.id, clipEasing: null })}
        >
          <Icon name="24.motion" />
          <span>{t(findPreset(clip.preset)?.name ?? clip.name)}</span>
          {styleName && <small>{styleName}</small>}
        </button>
        {style && (
          <IconButton
            icon="24.detach.small"
            label={t('Detach animation style')}
            onClick={() => detachStyle(ed, style.id)}
          />
        )}
        <IconButton
          icon={disabled ? '24.hidden.small' : '24.eye.small'}
          label={t('Toggle visibility')}
          onClick={() => editAnimation(ed, clip, { disabled: !disabled })}
        />
        <IconButton
          icon="24.minus.small"
          label={t('Remove animation')}
          onClick={() => removeAnimations(ed, [clip.id])}
        />
      </div>
      {open && <ClipSettings clip={clip} layer={layer} target={target} />}
    </div>
  )
}
