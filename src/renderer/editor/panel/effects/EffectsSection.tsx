/*
 * Shows the effects that the selected layers have in common, and lets the user add, reorder, edit
 * and replace them. Nearly all edits pass through `writeEffects`, which writes a complete list to
 * all selected layers as one edit. The list is read from the layers on each render; local state
 * covers only which effect's settings are open, the shader picker and whether an added effect is
 * just a preview. Such a preview is an unfinished edit, which has to be cancelled before the
 * layers are read again or a final effect is written.
 */
import { useEffect, useRef, useState } from 'react'
import { OK } from '../../../../../engine/index.ts'
import {
  createDefaultEffect,
  type Effect,
  type EffectType,
  isProgressiveBlur,
  migrateLegacyGlassEffect,
  reasonAgainstShadowSpread,
  unavailableEffectTypes,
} from '../../../../shared/look/effects.ts'
import { Icon, isMixed, MenuButton, type MenuEntry, PanelSection, useT } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { readLayers } from '../handlers.ts'
import { ItemList, ItemSettingsButtons } from '../ItemList.tsx'
import { useOpenItem } from '../list-entries.ts'
import { commonValue, idsOf } from '../mixed.ts'
import { useEscapeCancelsDrag } from '../paints/use-gradient-handles.ts'
import type { SectionProps } from '../places.ts'
import { ALWAYS_CHANGED, type ShownFields } from '../shown-fields.ts'
import { AppliedStyle } from '../styles/AppliedStyle.tsx'
import { StylesButton } from '../styles/StylesButton.tsx'
import { commonStyleId } from '../styles/style-slots.ts'
import { isSameExceptVariableValues, writeListKeepingVariableValues } from '../variable-values.ts'
import { EffectSettingsPopover } from './EffectSettingsPopover.tsx'
import { EFFECT_TYPES, effectSummary, effectTypeInfo } from './model.ts'
import { ShaderPickerPopover } from './Shaders.tsx'
import { shaderPresetOf, toShaderEffect, translateShaderName } from './shader.ts'
import { finishShaderOnboarding, isShaderOnboardingDone } from './shader-onboarding.ts'

/**
 * One shared array, so that the empty list keeps its identity between renders.
 */
const NONE: readonly Effect[] = []

/**
 * Replaces the whole list of each layer. Unless `info` says otherwise the edit is final; with
 * `final: false` it stays open, and `ed.cancelEdit` can take it back.
 */
function writeEffects(
  ed: EditorController,
  layerIds: readonly string[],
  effects: readonly Effect[],
  undoLabel: string,
  info = { final: true },
): void {
  ed.edit(undoLabel, info, () => writeListKeepingVariableValues(ed, layerIds, 'effects', effects))
}

/**
 * Shows the handles of a progressive blur on the canvas while its settings are open. Returns a function that selects
 * one of the handles.
 */
function useProgressiveBlurHandles(
  ed: EditorController,
  layerId: string | null,
  effectIndex: number | null,
  isProgressive: boolean,
): (handle: 'START' | 'END') => void {
  const { engine } = ed
  useEscapeCancelsDrag(ed, isProgressive)
  // Starts the edit on the canvas only for a single layer with an open progressive blur. If the
  // engine refuses, there is nothing to end, so no cleanup is returned.
  useEffect(() => {
    if (
      layerId === null ||
      effectIndex === null ||
      !isProgressive ||
      engine.startBlurEdit(layerId, effectIndex) !== OK
    )
      return
    // Runs before another layer or effect takes over and when the section unmounts. By then the
    // engine may be destroyed and must not be called.
    return () => {
      if (!engine.destroyed) engine.endPaintEdit()
    }
  }, [engine, layerId, effectIndex, isProgressive])
  return (handle) => {
    if (isProgressive && !engine.destroyed) engine.setBlurEditHandle(handle)
  }
}

/**
 * State of the open shader picker. `onboarding` decides whether it opens with the introduction.
 */
interface ShaderPicking {
  anchor: Element
  onboarding: boolean
  /**
   * Identifier of the effect to replace with a shader. Unlike an index, it stays valid when other users change the
   * list. Null to add an effect.
   */
  replace: number | null
}

export function EffectsSection({ nodes }: SectionProps) {
  const t = useT()
  const ed = useEditor()
  const refs = idsOf(nodes)
  const found = commonValue(nodes, (node) => node.effects ?? NONE, isSameExceptVariableValues)
  const differ = isMixed(found)
  // Layers with differing lists are treated as having none here, so adding an effect gives them
  // all a list with just that effect.
  const effects = differ || !found ? NONE : found
  const style = commonStyleId(nodes, 'effect')
  const styled = style !== null && !isMixed(style)
  const [open, setOpen, names] = useOpenItem(refs, effects)
  const [shaders, setShaders] = useState<ShaderPicking | null>(null)
  const add = useRef<HTMLSpanElement>(null)
  // Falsy also if the list has become shorter than the open index. The settings popover isn't
  // rendered then.
  const opened = open && effects[open.index]
  // With several layers selected, null is passed and no handles appear.
  const showHandle = useProgressiveBlurHandles(
    ed,
    refs.length === 1 ? (refs[0] as string) : null,
    open?.index ?? null,
    !!opened && isProgressiveBlur(opened),
  )
  const withReplaced = (index: number, effect: Effect) =>
    effects.map((each, at) => (at === index ? effect : each))
  const effectRow = (effect: Effect, index: number) => {
    const { label, icon } = effectTypeInfo(effect.type)
    const custom = effect.type === 'CUSTOM'
    // A shader that matches no preset is listed under the general name "Shader".
    const preset = custom && shaderPresetOf(effect as never)
    const summary = effectSummary(effect)
    return (
      <ItemSettingsButtons
        tooltip={summary}
        icon={custom ? '24.effect.shader.small' : icon}
        label={t('Effect settings')}
        open={open?.index === index}
        onToggle={(anchor) => setOpen(open?.index === index ? null : { index, anchor })}
      >
        {preset ? translateShaderName(preset.name) : t(custom ? 'Shader' : label)}
        <small>{summary}</small>
      </ItemSettingsButtons>
    )
  }

  // `before` must not contain a previewed effect. Otherwise the highlighted type would count as
  // taken and could become disabled in its own menu.
  const typeEntries = (before: readonly Effect[]): MenuEntry[] => {
    // The question is which types are unavailable at a given index, but the new effect has none
    // yet. A placeholder takes its place at the end: with two effects it sits at index 2.
    const full = unavailableEffectTypes([...before, { type: 'INNER_SHADOW' }], before.length)
    return [
      ...EFFECT_TYPES.map(({ value, label, icon }) => ({
        id: value,
        label: t(label),
        icon,
        disabled: full.has(value),
      })),
      '-',
      {
        id: 'CUSTOM',
        label: t('Shader'),
        icon: '24.effect.shader.small',
        chip: t('Beta'),
        disabled: full.has('CUSTOM'),
      },
    ]
  }
  const withNewEffect = (before: readonly Effect[], type: string) => [
    ...before,
    createDefaultEffect(type as EffectType),
  ]
  // Whether the last effect of the layers is only a preview of the type that the user has highlighted in the menu.
  const isPreviewing = useRef(false)
  // Cancels the preview, if there is one, and returns the list that the layers then have. It must
  // run before any new write, since the `effects` of this render may include the preview.
  const endPreview = (): readonly Effect[] => {
    if (isPreviewing.current) ed.cancelEdit()
    isPreviewing.current = false
    // read the layers again: during the preview they all had the same effects, even if their own effects differ
    const own = commonValue(readLayers(ed, refs), (node) => node.effects ?? NONE, isSameExceptVariableValues)
    return isMixed(own) || !own ? NONE : own
  }
  // Each highlighted type replaces the previous preview, so previews don't pile up. Shaders have
  // none, because the user picks one in a separate popover.
  const onHighlight = (type: string | null) => {
    const before = endPreview()
    if (type === null || type === 'CUSTOM') return
    isPreviewing.current = true
    writeEffects(ed, refs, withNewEffect(before, type), 'Effect', { final: false })
  }
  const onSelect = (type: string) => {
    // Without this the list would still end with the previewed effect, and the choice would be
    // added after it.
    const before = endPreview()
    if (type !== 'CUSTOM') return writeEffects(ed, refs, withNewEffect(before, type), 'Effect')
    const anchor = add.current
    // `replace` is null, so the picked shader is appended to the list.
    if (anchor) setShaders({ anchor, onboarding: !isShaderOnboardingDone(), replace: null })
  }

  return (
    <>
      <PanelSection
        title={t('Effects')}
        empty={!differ && !styled && effects.length === 0}
        actions={
          <>
            <StylesButton nodes={nodes} slot="effect" />
            {!styled && (
              <span ref={add} className="panel-add">
                <MenuButton
                  className="ds-icon-button"
                  label={t('Add effect')}
                  flip
                  tooltip
                  align="end"
                  entries={() => typeEntries(isPreviewing.current ? effects.slice(0, -1) : effects)}
                  onHighlight={onHighlight}
                  onSelect={onSelect}
                >
                  <Icon name="24.plus.small" />
                </MenuButton>
              </span>
            )}
          </>
        }
      >
        {styled ? (
          <AppliedStyle nodes={nodes} slot="effect" />
        ) : (
          (differ || effects.length > 0) && (
            <ItemList
              items={differ ? null : effects}
              names={names}
              main={effectRow}
              noun="effect"
              section="effect"
              onWrite={(next, label) => writeEffects(ed, refs, next, label)}
            />
          )
        )}
      </PanelSection>
      {open && opened && (
        <EffectSettingsPopover
          effect={migrateLegacyGlassEffect(opened)}
          nodes={nodes}
          index={open.index}
          anchor={open.anchor}
          // keep the popover open while the user drags the handles of a progressive blur on the canvas
          ignore={refs.length === 1 && isProgressiveBlur(opened) ? ed.canvas : undefined}
          full={unavailableEffectTypes(effects, open.index)}
          onChange={(effect, info) =>
            writeEffects(ed, refs, withReplaced(open.index, effect), 'Effect', info)
          }
          onCancel={() => ed.cancelEdit()}
          onClose={() => setOpen(null)}
          onHandle={showHandle}
          onChooseShader={(anchor) => {
            // Uses the anchor of the settings popover, because the button that was pressed lies
            // inside that popover and goes away when it closes.
            setShaders({ anchor: open.anchor ?? anchor, onboarding: false, replace: names[open.index]! })
            setOpen(null)
          }}
        />
      )}
      {shaders && (shaders.replace === null || names.includes(shaders.replace)) && (
        <ShaderPickerPopover
          anchor={shaders.anchor}
          onboarding={shaders.onboarding}
          onGotIt={() => {
            finishShaderOnboarding()
            setShaders({ ...shaders, onboarding: false })
          }}
          onPick={(preset, example) => {
            // Picking an example also completes the introduction, as "Got it" does.
            if (example) finishShaderOnboarding()
            // When adding, `at` is the length of the list, so `toSpliced` removes nothing and
            // appends, and `effects[at]` is undefined. When replacing, the picker is rendered only
            // while `names` includes the identifier, since an index of -1 would hit the last
            // effect.
            const at = shaders.replace === null ? effects.length : names.indexOf(shaders.replace)
            writeEffects(ed, refs, effects.toSpliced(at, 1, toShaderEffect(preset, effects[at])), 'Effect')
            setShaders(null)
          }}
          onClose={() => setShaders(null)}
        />
      )}
    </>
  )
}
// Render the section again when fills change, because they decide whether a shadow can have a spread.
EffectsSection.shows = {
  effects: ALWAYS_CHANGED,
  fillPaints: [reasonAgainstShadowSpread],
} satisfies ShownFields
