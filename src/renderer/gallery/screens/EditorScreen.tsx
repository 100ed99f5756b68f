/*
 * Renders a still picture of the editor: a rail and a left panel with pages and layers, a canvas
 * with a small sign-in frame and a floating toolbar, and a right panel with the properties of the
 * selected layer. Everything is driven by constants, with no state or effects, so each render
 * gives the same result and the screen can be laid over a reference image. Callbacks go to a
 * shared empty function, and values such as the active tab are literals, so a click can't switch
 * them. Only the layer list is built from data; the rest is written out in the markup.
 */
import {
  AlignmentMatrix,
  Avatar,
  Button,
  Checkbox,
  ColorInput,
  EditorToolbar,
  HelpButton,
  IconButton,
  LayerRow,
  type LayerRowProps,
  NumericInput,
  PageRow,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  Rail,
  RailItem,
  SegmentedControl,
  Tabs,
} from '../../design/index.ts'

/**
 * Stands in for the callbacks of the controls. Since the values are passed in as constants, a
 * control that reports a change through it is simply rendered with its old value again.
 */
const nothing = () => {}
/**
 * The tree is a flat list in display order, and `depth` alone expresses the nesting. "Title" and
 * the first "Button" (depth 2) belong to "Card" (depth 1) because they follow it, and "Photo",
 * back at depth 1, is a sibling of "Card". The flags have to agree with this order: "Card" is
 * selected, its two children carry `selectedAncestor`, and `run` marks the three adjacent rows as
 * the start, middle and end of one highlighted block. Moving or inserting a row there means
 * adjusting `run` too. `id` is left out of the type because the list position supplies it.
 */
const LAYERS: readonly Omit<LayerRowProps, 'id'>[] = [
  { name: 'Sign in', depth: 0, icon: '16.frame', expanded: true },
  { name: 'Header', depth: 1, icon: '16.autolayout.horizontal', expanded: false },
  { name: 'Card', depth: 1, icon: '16.autolayout.vertical', expanded: true, selected: true, run: 'start' },
  { name: 'Title', depth: 2, icon: '16.text', selectedAncestor: true, run: 'middle' },
  { name: 'Button', depth: 2, icon: '16.instance', kind: 'instance', selectedAncestor: true, run: 'end' },
  { name: 'Photo', depth: 1, icon: '16.image', locked: true },
  { name: 'Button', depth: 0, icon: '16.component', kind: 'component', expanded: false },
  { name: 'Notes', depth: 0, icon: '16.section', hidden: true, expanded: false },
]

/**
 * Each layer gets its index as `id`, "0" to "7", but its key combines name, depth and icon. The
 * name alone isn't enough: the two "Button" rows get the keys "Button 2 16.instance" and "Button 0
 * 16.component". A new layer that matches an existing one in all three would produce a duplicate
 * key. The layer's own fields are spread last, so an entry in `LAYERS` could replace the empty
 * toggle callbacks. The numbers in the right panel are typed in by hand and aren't computed from
 * the canvas, so changing the frame's appearance doesn't update them.
 */
export const EditorScreen = () => (
  <div className="screen-editor">
    <Rail>
      <RailItem icon="24.rail.file" label="File" active />
      <RailItem icon="24.library" label="Assets" />
      <RailItem icon="24.rail.variables" label="Variables" />
      <RailItem icon="24.agents" label="Agents" badge />
    </Rail>
    <aside className="screen-left">
      <header>
        <strong>Onboarding</strong>
        <small>Drafts</small>
      </header>
      <PanelSection title="Pages" actions={<IconButton icon="24.plus.small" label="Add page" />}>
        <PageRow id="1" name="Flows" current />
        <PageRow id="2" name="Components" />
      </PanelSection>
      <PanelSection title="Layers" actions={<IconButton icon="24.search.small" label="Find" />}>
        <div role="tree" aria-label="Layers">
          {LAYERS.map((layer, index) => (
            <LayerRow
              key={`${layer.name} ${layer.depth} ${layer.icon}`}
              id={`${index}`}
              onToggleLock={nothing}
              onToggleVisible={nothing}
              {...layer}
            />
          ))}
        </div>
      </PanelSection>
    </aside>
    <div className="screen-canvas">
      <div className="screen-frame">
        <small>Sign in</small>
        <div>
          <b>Welcome back</b>
          <span />
          <span />
          <i>Sign in</i>
        </div>
      </div>
      <EditorToolbar floating tool="move" onTool={nothing} mode="design" onMode={nothing} />
    </div>
    <aside className="screen-right">
      <header>
        <Avatar name="Deniz Yılmaz" />
        <IconButton icon="24.play" label="Present" />
        <Button variant="primary">Share</Button>
      </header>
      <div className="screen-tabs">
        <Tabs
          label="Panels"
          value="design"
          tabs={[
            { value: 'design', label: 'Design' },
            { value: 'prototype', label: 'Prototype' },
          ]}
          onChange={nothing}
        />
        <span>100%</span>
      </div>
      <PanelSection title="Position" pad="large">
        <PropertyGrid>
          <PropertyRow>
            <NumericInput label="X" prefix="X" value={24} />
            <NumericInput label="Y" prefix="Y" value={96} />
          </PropertyRow>
          <PropertyRow action={<IconButton icon="24.flip.horizontal.small" label="Flip" tone="secondary" />}>
            <NumericInput label="Rotation" prefix="24.rotation" value={0} unit="°" />
          </PropertyRow>
        </PropertyGrid>
      </PanelSection>
      <PanelSection
        title="Auto layout"
        pad="large"
        actions={<IconButton icon="24.minus.small" label="Remove" />}
      >
        <PropertyGrid>
          <PropertyRow span={2}>
            <SegmentedControl
              fullWidth
              label="Flow"
              value="vertical"
              options={[
                { value: 'freeform', icon: '24.layout.freeform' },
                { value: 'vertical', icon: '24.layout.vertical' },
                { value: 'horizontal', icon: '24.layout.horizontal' },
                { value: 'grid', icon: '24.layout.grid' },
              ]}
              onChange={nothing}
            />
          </PropertyRow>
          <PropertyRow action={<IconButton icon="24.link" label="Keep ratio" tone="secondary" />}>
            <NumericInput label="Width" prefix="W" value={327} />
            <NumericInput label="Height" prefix="H" value={248} />
          </PropertyRow>
          <PropertyRow>
            <AlignmentMatrix
              direction="vertical"
              value={{ primary: 'MIN', counter: 'CENTER' }}
              onChange={nothing}
            />
            <NumericInput label="Gap" prefix="24.al.spacing-vertical" value={16} />
          </PropertyRow>
          <PropertyRow>
            <NumericInput label="Horizontal padding" prefix="24.al.padding-horizontal" value={24} />
            <NumericInput label="Vertical padding" prefix="24.al.padding-vertical" value={24} />
          </PropertyRow>
          <PropertyRow span={2}>
            <Checkbox label="Clip content" checked tone="panel" onChange={nothing} />
          </PropertyRow>
        </PropertyGrid>
      </PanelSection>
      <PanelSection title="Appearance" pad="large">
        <PropertyGrid>
          <PropertyRow>
            <NumericInput label="Opacity" prefix="24.opacity" value={100} unit="%" />
            <NumericInput label="Corner radius" prefix="24.corner" value={12} />
          </PropertyRow>
        </PropertyGrid>
      </PanelSection>
      <PanelSection title="Fill" pad="large" actions={<IconButton icon="24.plus.small" label="Add fill" />}>
        <PropertyGrid>
          <PropertyRow
            span={2}
            action2={<IconButton icon="24.eye.small" label="Hide" tone="secondary" />}
            action={<IconButton icon="24.minus.small" label="Remove" tone="secondary" />}
          >
            <ColorInput label="Fill" color="#ffffff" opacity={100} onColor={nothing} onOpacity={nothing} />
          </PropertyRow>
        </PropertyGrid>
      </PanelSection>
      <PanelSection title="Stroke" empty actions={<IconButton icon="24.plus.small" label="Add stroke" />} />
      <PanelSection title="Effects" empty actions={<IconButton icon="24.plus.small" label="Add effect" />} />
      <PanelSection title="Export" empty actions={<IconButton icon="24.plus.small" label="Add export" />} />
      <HelpButton onClick={nothing} />
    </aside>
  </div>
)
