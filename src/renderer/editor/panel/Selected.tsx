import { useMemo } from 'react'
import { useEditor, useUi } from '../controller/hooks.ts'
import { panelPart } from '../registry.ts'
import { AppearanceSection } from './appearance/AppearanceSection.tsx'
import { ButtonSection } from './button/ButtonSection.tsx'
import { Part } from './DesignPanel.tsx'
import { componentSelection } from './header/context.ts'
import { TypeHeader } from './header/TypeHeader.tsx'
import { LayoutSection } from './layout/LayoutSection.tsx'
import { MaskSection } from './mask/MaskSection.tsx'
import { MotionFieldStates } from './motion/MotionField.tsx'
import type { PanelMode, PanelParts, SectionProps } from './places.ts'
import { PositionSection } from './position/PositionSection.tsx'
import { designSections, isInstanceLayer, isTextNode, type SectionId } from './sections.ts'
import { VectorOperationNote } from './VectorOperationNote.tsx'
import { useVectorEditing } from './vector-editing.ts'

type SectionPlace = Exclude<keyof PanelParts, `page.${string}` | 'picker' | 'easing'>

const panelMode = (mode: string | undefined): PanelMode =>
  mode === 'draw' || mode === 'motion' ? mode : 'design'

/** The sections of the selected layers, in their order. */
export function Selected(given: Omit<SectionProps, 'mode'>) {
  const ed = useEditor()
  const mode = useUi((ui) => panelMode(ui.mode))
  const { nodes } = given
  const props: SectionProps = { ...given, mode }
  const texts = useMemo(() => nodes.filter(isTextNode), [nodes])
  const editing = useVectorEditing()

  const put = (name: SectionPlace, more?: Partial<SectionProps>) => {
    const Found = panelPart(name)
    return (
      Found && (
        <Part key={name} name={name}>
          <Found {...props} {...more} />
        </Part>
      )
    )
  }
  const paints = [put('fill'), put('stroke')]
  if (editing && nodes.length === 1 && nodes[0]?.guid === editing) return [put('vector-edit'), ...paints]

  const component = componentSelection(ed, nodes)
  const inInstance = nodes.every(isInstanceLayer)
  const header =
    (component?.kind === 'instance' && put('header.instance')) ||
    (component && component.kind !== 'instance' && mode !== 'draw' && put('header.component')) ||
    (!inInstance && <TypeHeader nodes={nodes} />)
  const shown = new Set<SectionId>(designSections(mode, nodes))
  const motion = mode === 'motion'
  const list = (
    <>
      {header}
      {nodes.length === 1 && inInstance && put('instance-text')}
      {put('relaunch')}
      <ButtonSection nodes={nodes} />
      <VectorOperationNote nodes={nodes} />
      {motion && put('motion.animations')}
      {motion && put('motion.text-stagger')}
      {(motion && put('motion.transform')) || <PositionSection nodes={nodes} />}
      <LayoutSection nodes={nodes} />
      <AppearanceSection nodes={nodes} />
      <MaskSection nodes={nodes} />
      {shown.has('transform') && put('transform')}
      {shown.has('typography') && put('typography', { nodes: texts })}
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
