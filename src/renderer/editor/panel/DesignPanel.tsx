import { type ComponentType, useCallback, useEffect, useRef, useState } from 'react'
import { DEFAULT_STORED_PAGE_COLOR, pageColorToShow } from '../../../shared/design/page-color.ts'
import type { GridAxis } from '../../../shared/geometry/grid-tracks.ts'
import type { Box } from '../../../shared/geometry/matrix.ts'
import { finishScrubs, useTheme } from '../../design/index.ts'
import {
  idsKey,
  useCurrentPage,
  useEditor,
  useEngineSelection,
  useNodes,
  useUi,
} from '../controller/hooks.ts'
import { panelPartForSlot } from '../registry.ts'
import { SlotErrorBoundary } from '../shell/SlotErrorBoundary.tsx'
import { DelayedSelection } from './DelayedSelection.tsx'
import { endGestures } from './handlers.ts'
import { useSelectMatchingLayers } from './header/multi-edit.ts'
import { useUngroupedLayerIds } from './hooks.ts'
import { GridSettingsPanel } from './layout/GridSettingsPanel.tsx'
import { idsOf } from './mixed.ts'
import { PageSettings } from './PageSettings.tsx'
import type { PickerProps, PickTarget } from './places.ts'
import { SelectionSections } from './SelectionSections.tsx'
import { ONLY_WHICH_LAYERS, type SectionLayers, useLayersOf, useSectionLayers } from './section-layers.ts'
import './panel.css'

declare module '../controller/ui-state.ts' {
  interface EditorUiState {
    /** The id of the grid whose settings the panel shows instead of its usual sections. */
    gridSettings?: string | null
    /** The columns or rows of a grid that are selected on the canvas, by their ids. */
    gridTracks?: { frame: string; axis: GridAxis; tracks: readonly string[] } | null
    /** Where the field for the size of the selected columns or rows is shown, in px of the page. */
    gridTrackEditor?: Box | null
  }
}

const NONE: string[] = []

export function DesignPanel() {
  const ed = useEditor()
  const layers = useSectionLayers(useEngineSelection(ed.store).refs)
  const nodes = useLayersOf(layers, ONLY_WHICH_LAYERS)
  const targets = useUngroupedLayerIds(nodes)
  const inside = useSectionLayers(targets ?? NONE)
  const paintLayers = targets ? inside : layers
  const page = useCurrentPage(ed.store)
  const [pageNode = null] = useNodes([page])
  const theme = useTheme().resolved
  const tracks = useUi((ui) => ui.gridTracks)
  const settings = useUi((ui) => ui.gridSettings)
  useSelectMatchingLayers()
  useEndGesturesOnSelectionChange()

  const key = nodes.length > 0 ? idsKey(idsOf(nodes)) : page
  const [picked, setPicked] = useState<{ target: PickTarget; key: string } | null>(null)
  // If the selection has changed, close the picker before rendering. It would otherwise show values of the previous
  // selection.
  if (picked && picked.key !== key) setPicked(null)
  const open = picked?.key === key ? picked.target : null
  const latest = useRef(key)
  latest.current = key
  const onPick = useCallback(
    (target: PickTarget | null) => setPicked(target && { target, key: latest.current }),
    [],
  )

  const only = nodes.length === 1 ? nodes[0]?.guid : undefined
  const settingsShown = !!settings && settings === only
  useEffect(() => {
    if (settings && !settingsShown) ed.ui.set({ gridSettings: null })
  }, [ed, settings, settingsShown])
  const grid = only && tracks?.tracks.length && tracks.frame === only ? only : settingsShown ? settings : null
  if (grid) return <GridSettingsPanel frame={grid} />

  const stored = { ...DEFAULT_STORED_PAGE_COLOR, ...pageNode?.backgroundColor }
  const Picker = panelPartForSlot('picker')
  return (
    <>
      <DelayedSelection>
        {nodes.length > 0 ? (
          <SelectionSections layers={layers} paintLayers={paintLayers} onPick={onPick} />
        ) : (
          <PageSettings page={page} node={pageNode} onPick={onPick} />
        )}
      </DelayedSelection>
      {open && Picker && (
        <SlotErrorBoundary name="panel picker">
          <OpenPicker
            is={Picker}
            layers={paintLayers}
            target={open}
            canvasColor={pageColorToShow(stored, theme)}
            onClose={() => onPick(null)}
          />
        </SlotErrorBoundary>
      )}
    </>
  )
}

interface OpenPickerProps extends Omit<PickerProps, 'nodes'> {
  is: ComponentType<PickerProps>
  layers: SectionLayers
}

const OpenPicker = ({ is: Picker, layers, ...props }: OpenPickerProps) => (
  <Picker {...props} nodes={useLayersOf(layers)} />
)

/**
 * Ends drags in the panel's fields when the selection changes. A drag only applies to the layers on which it began, so
 * it must end before the panel shows other layers.
 */
function useEndGesturesOnSelectionChange(): void {
  const ed = useEditor()
  useEffect(() => {
    const end = () => {
      finishScrubs()
      endGestures(ed)
    }
    const offs = [ed.store.subscribe('selection', end), ed.store.subscribe('page', end)]
    return () => {
      for (const off of offs) off()
      endGestures(ed)
    }
  }, [ed])
}
