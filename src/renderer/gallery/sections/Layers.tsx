/*
 * Shows layer rows in their fixed states, a long generated layer list, a property panel and page
 * rows. In the long list data flows one way: the query picks the row indices, these give the
 * selection order, and VirtualList asks renderRow for rows by position. The property panel keeps
 * its own width and open state. LayerSamples puts the parts together and holds no state itself.
 */
import { useCallback, useMemo, useState } from 'react'
import {
  Checkbox,
  Icon,
  IconButton,
  LayerRow,
  type LayerRowProps,
  NumericInput,
  PageRow,
  PanelSection,
  PropertyGrid,
  PropertyRow,
  ResizeHandle,
  SearchField,
  Select,
  useListSelection,
  useT,
  VirtualList,
} from '../../design/index.ts'
import { SampleRow } from '../SampleRow.tsx'

/**
 * Number of rows in the generated layer list, which shows that long lists scroll smoothly. Every tenth row is a frame
 * with nine layers.
 */
const ROW_COUNT = 50_000
/**
 * There are five icons, so an index picks one by its remainder modulo 5. The remainder 3 gives
 * 16.instance, which matches the test for kind in renderRow; adding or moving an icon would break
 * that match.
 */
const ICONS = ['16.text', '16.rectangle', '16.vector', '16.instance', '16.image'] as const
const isFrameRow = (index: number) => index % 10 === 0
/**
 * Frames are numbered from 1 and layers by their index: index 20 is "Frame 3" and index 21 is
 * "Layer 21".
 */
const layerNameAt = (index: number) => (isFrameRow(index) ? `Frame ${index / 10 + 1}` : `Layer ${index}`)

function LongLayerList() {
  const t = useT()
  const [query, setQuery] = useState('')
  // Holds original indices rather than names, so a row keeps its id, icon and state while the list
  // is filtered. Matching ignores case: "layer 4999" leaves ten rows, 4999 and 49991 to 49999, as
  // 49990 is a frame. The memo avoids going through all 50,000 indices again when just the
  // selection changes.
  const rows = useMemo(() => {
    const all = Array.from({ length: ROW_COUNT }, (_, index) => index)
    return query ? all.filter((index) => layerNameAt(index).toLowerCase().includes(query.toLowerCase())) : all
  }, [query])
  // Selection ids are strings, so the indices are converted in the same way as the id in
  // renderRow. The memo keeps the array identical until the rows change.
  const order = useMemo(() => rows.map(String), [rows])
  // Index 3, "Layer 3", is selected at the start.
  const { isSelected, select, selected } = useListSelection(order, ['3'])
  // The callback changes with the rows and the selection, which gives VirtualList a new function
  // when rows must look different, and the same one otherwise.
  const renderRow = useCallback(
    (at: number) => {
      // The argument is a position in the filtered list, so it must be mapped to the original
      // index before anything is derived from it. A position outside the list falls back to index
      // 0. Locking and hiding follow the remainders by 17 and 23, so row 0 is both locked and
      // hidden.
      const index = rows[at] ?? 0
      const id = String(index)
      return (
        <LayerRow
          id={id}
          depth={isFrameRow(index) ? 0 : 1}
          name={layerNameAt(index)}
          icon={isFrameRow(index) ? '16.frame' : (ICONS[index % ICONS.length] ?? '16.text')}
          kind={index % 5 === 3 ? 'instance' : 'default'}
          expanded={isFrameRow(index) ? true : undefined}
          selected={isSelected(id)}
          locked={index % 17 === 0}
          hidden={index % 23 === 0}
          onPointerDown={(event) => select(id, event)}
          onToggleLock={() => {}}
          onToggleVisible={() => {}}
        />
      )
    },
    [rows, isSelected, select],
  )
  // Gives the range of the frame around a row: index 23 yields start 20 and end 30, where 30 is
  // already the next frame. This holds only while position and index are equal, so the function is
  // not passed while a query filters the list.
  const stickyBlock = useCallback((index: number) => {
    const start = index - (index % 10)
    return { start, end: start + 10 }
  }, [])
  // The list has a fixed height of 400, which at 32 per row shows twelve and a half rows at a
  // time. The count is that of the filtered rows, while the output prints how many are selected.
  return (
    <div style={{ width: 240 }}>
      <SearchField value={query} onChange={setQuery} label={t('Find layers')} />
      <div data-testid="long-list" style={{ height: 400 }}>
        <VirtualList
          count={rows.length}
          rowHeight={32}
          renderRow={renderRow}
          stickyBlock={query ? undefined : stickyBlock}
          label={t('Layers')}
          role="tree"
        />
      </div>
      <output data-testid="selected">{selected.length}</output>
    </div>
  )
}

function PropertyPanel() {
  const t = useT()
  // Controls the first section alone; the other two are not collapsible.
  const [open, setOpen] = useState(true)
  // Dragging the handle sets this value, which is both the real width of the panel and the number
  // in the W fields.
  const [width, setWidth] = useState(240)
  // Called twice, without and with labels, to show both layouts of the same properties. It is a
  // plain function and not a nested component: a component defined here would be a new type on
  // each render, and React would remount its inputs.
  const grid = (labels: boolean) => (
    <PropertyGrid labels={labels}>
      <PropertyRow label={t('Position')}>
        <NumericInput label="X" prefix="X" value={120} />
        <NumericInput label="Y" prefix="Y" value={-48} />
      </PropertyRow>
      <PropertyRow
        labels={[t('Width'), t('Height')]}
        action={<IconButton icon="24.link" label={t('Keep ratio')} tone="secondary" />}
      >
        <NumericInput label={t('Width')} prefix="W" value={width} />
        <NumericInput label={t('Height')} prefix="H" value={80} />
      </PropertyRow>
      <PropertyRow span={2} action={<IconButton icon="24.minus.small" label={t('Remove')} />}>
        <Select
          label={t('Font')}
          value="inter"
          options={[{ value: 'inter', label: 'Inter' }]}
          onChange={() => {}}
        />
      </PropertyRow>
      <PropertyRow span={2}>
        <Checkbox label={t('Clip content')} checked onChange={() => {}} />
      </PropertyRow>
    </PropertyGrid>
  )
  return (
    <aside style={{ position: 'relative', width, border: '1px solid var(--vuzir-color-border)' }}>
      <ResizeHandle side="right" value={width} onChange={setWidth} />
      <PanelSection title={t('Layout')} collapsible open={open} onOpenChange={setOpen} pad="large">
        {grid(false)}
      </PanelSection>
      <PanelSection title={t('Layout')} pad="large">
        {grid(true)}
      </PanelSection>
      <PanelSection
        title={t('Effects')}
        empty
        actions={<IconButton icon="24.plus.small" label={t('Add')} />}
      />
    </aside>
  )
}

export function LayerSamples() {
  const t = useT()
  // Each entry lists only what differs from the defaults set below. The title is taken out to
  // serve as key, id and name, so titles must be unique. An absent expanded differs from false:
  // Leaf leaves it out, Collapsed sets it to false.
  const states: (Partial<LayerRowProps> & { title: string })[] = [
    { title: 'Leaf' },
    { title: 'Expanded', expanded: true, icon: '16.frame' },
    { title: 'Collapsed', expanded: false, depth: 1, icon: '16.autolayout.vertical' },
    { title: 'Hovered', hovered: true },
    {
      title: 'Selected',
      selected: true,
      run: 'start',
      expanded: true,
      icon: '16.component',
      kind: 'component',
    },
    { title: 'Inside a selected layer with a long name', selectedAncestor: true, run: 'end', depth: 1 },
    { title: 'Locked and hidden', locked: true, hidden: true },
    { title: 'Inside a hidden layer', hiddenAncestor: true },
    { title: 'Shape', shape: { kind: 'ellipse', aspect: 2 } },
    { title: 'Absolute', absolute: true, icon: '16.rectangle' },
    { title: 'Renaming', renaming: true },
    { title: 'Drop inside', drop: 'inside' },
    { title: 'Drop before', drop: 'before', depth: 1 },
    { title: 'Thumbnail', thumbnail: <Icon name="24.image" /> },
  ]
  // The rest of each state is spread after the defaults and so overrides them: Collapsed gets
  // depth 1 and its own icon instead of 0 and 16.text. With the spread placed first, the defaults
  // would win.
  return (
    <>
      <SampleRow title="layer rows">
        <div role="tree" aria-label={t('Layers')} style={{ width: 240 }}>
          {states.map(({ title, ...state }) => (
            <LayerRow
              key={title}
              id={title}
              depth={0}
              name={title}
              icon="16.text"
              onToggleLock={() => {}}
              onToggleVisible={() => {}}
              {...state}
            />
          ))}
        </div>
        <LongLayerList />
        <PropertyPanel />
      </SampleRow>
      <SampleRow title="page rows">
        <div style={{ width: 240 }}>
          <PageRow id="a" name="Page 1" current />
          <PageRow id="b" name="Page 2" hovered />
          <PageRow id="c" name="---" divider />
          <PageRow id="d" name="---" divider dividerTitle="Archive" />
          <PageRow id="e" name="Page 3" />
        </div>
      </SampleRow>
    </>
  )
}
