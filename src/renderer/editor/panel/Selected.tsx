/*
 * Builds the sections for the selected layers, choosing them by mode, layer types and registered
 * parts. Each section gets its own list of layers by its name, and sections are memoised, so one
 * whose props stay the same doesn't render again. Apart from the header and position, sections are
 * wrapped to wait for their turn. While the only selected layer is being vector edited, a short
 * list replaces all of this.
 */
import { type ComponentType, memo, useMemo } from 'react'
import { useEditor, useUi } from '../controller/hooks.ts'
import { panelPart } from '../registry.ts'
import { PartBoundary } from '../shell/PartBoundary.tsx'
import { AppearanceSection } from './appearance/AppearanceSection.tsx'
import { ButtonSection } from './button/ButtonSection.tsx'
import { componentSelection } from './header/context.ts'
import { TypeHeader } from './header/TypeHeader.tsx'
import { InTurn } from './in-turn.tsx'
import { LayoutSection } from './layout/LayoutSection.tsx'
import { MaskSection } from './mask/MaskSection.tsx'
import { MotionFieldStates } from './motion/MotionField.tsx'
import type { PanelMode, PanelParts, SectionProps } from './places.ts'
import { PositionSection } from './position/PositionSection.tsx'
import { useSectionLayers } from './section-layers.ts'
import { designSections, isInstanceLayer, isTextNode, type SectionId } from './sections.ts'
import { VectorOperationNote } from './VectorOperationNote.tsx'
import { useVectorEditing } from './vector-editing.ts'

type SectionPlace = Exclude<keyof PanelParts, `page.${string}` | 'picker' | 'easing'>

const panelMode = (mode: string | undefined): PanelMode =>
  mode === 'draw' || mode === 'motion' ? mode : 'design'

/** These don't wait for a turn of their own, or the panel would be empty for a frame. */
const AT_ONCE = new Set(['header', 'position'])

/**
 * One shared array, so that the hook below gets the same empty list in every render.
 */
const NONE: SectionProps['nodes'] = []

const Section = memo(
  ({ name, is: Found, ...props }: SectionProps & { name: string; is: ComponentType<SectionProps> }) => (
    <PartBoundary name={`panel ${name}`}>
      <Found {...props} />
    </PartBoundary>
  ),
)

/** The sections of the selected layers, in their order. */
export function Selected(given: Omit<SectionProps, 'mode'>) {
  const ed = useEditor()
  const mode = useUi((ui) => panelMode(ui.mode))
  const { nodes } = given
  const props: SectionProps = { ...given, mode }
  const layersOf = useSectionLayers(nodes)
  // `paintNodes` is the same array as `nodes` unless the paints belong to other layers, so
  // comparing references is enough.
  const grouped = given.paintNodes !== nodes
  const paintLayersOf = useSectionLayers(grouped ? given.paintNodes : NONE)
  const typed = layersOf('typography')
  // Memoised because a newly filtered array in each render would defeat the memo of the typography
  // section.
  const texts = useMemo(() => typed.filter(isTextNode), [typed])
  const editing = useVectorEditing()

  // Without separate paint layers, a section gets the same list for both props. Typography
  // therefore gets only text layers in both.
  const draw = (name: string, is: ComponentType<SectionProps>, layers = layersOf(name)) => {
    const section = (
      <Section
        key={name}
        {...props}
        name={name}
        is={is}
        nodes={layers}
        paintNodes={grouped ? paintLayersOf(name) : layers}
      />
    )
    // The key is needed on the outer element too, because `paints` and the vector editing list are
    // rendered as arrays.
    return AT_ONCE.has(name) ? section : <InTurn key={name}>{section}</InTurn>
  }
  // Gives a falsy result if nothing is registered for the slot. The header and position below rely
  // on this to fall back to another section.
  const put = (name: SectionPlace, layers?: SectionProps['nodes']) => {
    const Found = panelPart(name)
    return Found && draw(name, Found, layers)
  }
  const paints = [put('fill'), put('stroke')]
  // This return must stay below all hooks, since React needs the same hooks in every render.
  if (editing && nodes.length === 1 && nodes[0]?.guid === editing) return [put('vector-edit'), ...paints]

  const component = componentSelection(ed, nodes)
  const inInstance = nodes.every(isInstanceLayer)
  // The first truthy result wins. A main component in draw mode, for example, skips
  // `header.component` and gets `TypeHeader`, unless all selected layers are inside an instance.
  const header =
    (component?.kind === 'instance' && put('header.instance')) ||
    (component && component.kind !== 'instance' && mode !== 'draw' && put('header.component')) ||
    (!inInstance && draw('header', TypeHeader))
  const shown = new Set<SectionId>(designSections(mode, nodes))
  const motion = mode === 'motion'
  const list = (
    <>
      {header}
      {nodes.length === 1 && inInstance && put('instance-text')}
      {put('relaunch')}
      {draw('button', ButtonSection)}
      {draw('boolean-note', VectorOperationNote)}
      {motion && put('motion.animations')}
      {motion && put('motion.text-stagger')}
      {(motion && put('motion.transform')) || draw('position', PositionSection)}
      {draw('layout', LayoutSection)}
      {draw('appearance', AppearanceSection)}
      {draw('mask', MaskSection)}
      {shown.has('transform') && put('transform')}
      {shown.has('typography') && put('typography', texts)}
      {paints}
      {motion && put('motion.path-trim')}
      {shown.has('effects') && put('effects')}
      {shown.has('selectionColors') && put('selection-colors')}
      {shown.has('layoutGuide') && put('layout-guide')}
      {motion && put('motion.audio')}
      {put('export')}
    </>
  )
  const whole = motion ? <MotionFieldStates nodes={nodes}>{list}</MotionFieldStates> : list
  const Easing = panelPart('easing')
  return Easing ? <Easing {...props}>{whole}</Easing> : whole
}
