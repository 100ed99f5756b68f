/*
 * Builds the Design tab for a selection, choosing sections by mode, layer types and registered
 * parts. It passes on `layers` and `paintLayers` unread, and each section reads its nodes from
 * them with the fields it declares in `shows`. A change can then render just the sections
 * concerned. Controls that edit the design sit in a fieldset that is disabled for viewers, while
 * export stays outside it. Vector editing of the only selected layer replaces the usual list with
 * a short one.
 */
import { type ComponentType, memo, type ReactNode, useMemo } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import { useEditor, useUi } from '../controller/hooks.ts'
import { isTimelineEdited } from '../controller/ui-state.ts'
import { panelPartForSlot } from '../registry.ts'
import { SlotErrorBoundary } from '../shell/SlotErrorBoundary.tsx'
import { AppearanceSection } from './appearance/AppearanceSection.tsx'
import { ButtonSection } from './button/ButtonSection.tsx'
import { EditorOnlyControls } from './EditorOnlyControls.tsx'
import { selectedComponent } from './header/component-context.ts'
import { SelectionHeader } from './header/SelectionHeader.tsx'
import { LayoutSection } from './layout/LayoutSection.tsx'
import { MaskSection } from './mask/MaskSection.tsx'
import { MotionStatesProvider } from './motion/MotionField.tsx'
import { OutdatedBooleanNotice } from './OutdatedBooleanNotice.tsx'
import type { PanelMode, PanelParts, SectionProps } from './places.ts'
import { PositionSection } from './position/PositionSection.tsx'
import { ShownLayers } from './SectionRows.tsx'
import { ONLY_WHICH_LAYERS, type SectionLayers, useLayersOf } from './section-layers.ts'
import { isInsideInstance, isTextNode, listSections, type SectionId } from './sections.ts'
import type { ShownFields } from './shown-fields.ts'
import { useVectorEditing } from './vector-editing.ts'

/**
 * The slots that `put` accepts. Page slots and the picker take other props, and `easing` is drawn
 * separately because it wraps the whole list.
 */
type SectionPlace = Exclude<keyof PanelParts, `page.${string}` | 'picker' | 'prototype' | 'easing'>

const panelMode = (mode: string | undefined): PanelMode =>
  mode === 'draw' || mode === 'motion' ? mode : 'design'

interface SelectedProps extends Pick<SectionProps, 'onPick'> {
  layers: SectionLayers
  /** The layers whose fills and strokes are shown. For a group, these are the layers inside it. */
  paintLayers: SectionLayers
}

interface SectionWrapperProps extends SelectedProps, Pick<SectionProps, 'mode'> {
  name: string
  /**
   * `shows` is a static property of the component that names the fields it displays. `Section`
   * passes it on when it reads the layers.
   */
  is: ComponentType<SectionProps & { children?: ReactNode }> & { shows?: ShownFields }
  /** Returns whether the section shows a layer. Without this function, the section shows all selected layers. */
  only?: (node: NodeRecord) => boolean
  children?: ReactNode
}

/**
 * The memo only helps while the props keep their identity. `only` must therefore be a function
 * defined outside the render, such as `isTextNode`; an inline one would render and filter again
 * each time.
 */
const Section = memo(({ name, is: Found, layers, paintLayers, only, ...props }: SectionWrapperProps) => {
  const all = useLayersOf(layers, Found.shows)
  const painted = useLayersOf(paintLayers, Found.shows)
  const nodes = useMemo(() => (only ? all.filter(only) : all), [all, only])
  // If both reads give the same array, the paints use the filtered list too. Otherwise, they
  // belong to the layers inside a group, and `only` isn't applied to them. The context carries the
  // unfiltered layers, so a `SectionRows` inside also gets layers that `only` leaves out.
  return (
    <SlotErrorBoundary name={`panel ${name}`}>
      <ShownLayers value={layers}>
        <Found {...props} nodes={nodes} paintNodes={painted === all ? nodes : painted} />
      </ShownLayers>
    </SlotErrorBoundary>
  )
})

/** The sections of the Design tab for the selected layers. */
export function SelectionSections(props: SelectedProps) {
  const ed = useEditor()
  const mode = useUi((ui) => panelMode(ui.mode))
  // Check for an open timeline instead of the motion mode, which doesn't exist for social media posts. Their videos
  // have sound too.
  const hasSound = useUi(isTimelineEdited)
  // This list serves to choose the sections. Their values come from their own reads in `Section`.
  const nodes = useLayersOf(props.layers, ONLY_WHICH_LAYERS)
  const editing = useVectorEditing()

  const draw = (name: string, is: SectionWrapperProps['is'], only?: SectionWrapperProps['only']) => (
    <Section key={name} {...props} mode={mode} name={name} is={is} only={only} />
  )
  // Falsy if nothing is registered for the slot, which lets `||` below fall back to a built-in
  // section.
  const put = (name: SectionPlace, only?: SectionWrapperProps['only']) => {
    const Found = panelPartForSlot(name)
    return Found && draw(name, Found, only)
  }
  // Created before the return for vector editing because both layouts use them. `draw` sets keys,
  // which React needs for arrays like this one.
  const paints = [put('fill'), put('stroke')]
  // Applies only if the edited layer is the whole selection. With two layers selected, the usual
  // sections appear. No hook may follow this return.
  if (editing && nodes.length === 1 && nodes[0]?.guid === editing)
    return <EditorOnlyControls>{[put('vector-edit'), ...paints]}</EditorOnlyControls>

  const component = selectedComponent(ed, nodes)
  const inInstance = nodes.every(isInsideInstance)
  // The first truthy result wins. An instance without a registered `header.instance` falls through
  // to `SelectionHeader`, and so does a main component in draw mode. If all layers are inside an
  // instance, that last fallback is left out and there may be no header.
  const header =
    (component?.kind === 'instance' && put('header.instance')) ||
    (component && component.kind !== 'instance' && mode !== 'draw' && put('header.component')) ||
    (!inInstance && draw('header', SelectionHeader))
  const shown = new Set<SectionId>(listSections(mode, nodes))
  const motion = mode === 'motion'
  const list = (
    <>
      <EditorOnlyControls>
        {header}
        {nodes.length === 1 && inInstance && put('instance-text')}
        {put('relaunch')}
        {draw('button', ButtonSection)}
        {draw('boolean-note', OutdatedBooleanNotice)}
        {motion && put('motion.animations')}
        {motion && put('motion.text-stagger')}
        {(motion && put('motion.transform')) || draw('position', PositionSection)}
        {draw('layout', LayoutSection)}
        {draw('appearance', AppearanceSection)}
        {draw('mask', MaskSection)}
        {shown.has('transform') && put('transform')}
        {shown.has('typography') && put('typography', isTextNode)}
        {paints}
        {motion && put('motion.path-trim')}
        {shown.has('effects') && put('effects')}
        {shown.has('selectionColors') && put('selection-colors')}
        {shown.has('layoutGuide') && put('layout-guide')}
        {hasSound && put('motion.audio')}
      </EditorOnlyControls>
      {put('export')}
    </>
  )
  // The provider surrounds the whole list, so that sections in motion mode share it.
  const whole = motion ? <MotionStatesProvider nodes={nodes}>{list}</MotionStatesProvider> : list
  const Easing = panelPartForSlot('easing')
  if (!Easing) return whole
  // `whole` is a new element in each render, so the memo never skips this outer section. The
  // sections inside it still have their own memo.
  return (
    <Section {...props} mode={mode} name="easing" is={Easing as SectionWrapperProps['is']}>
      {whole}
    </Section>
  )
}
