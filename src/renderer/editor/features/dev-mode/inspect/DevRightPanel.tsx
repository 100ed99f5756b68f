import { useDeferredValue, useState } from 'react'
import { EmptyState, ScrollArea, Tabs, useT } from '../../../../design/index.ts'
import { useEditor, useEngineSelection, useUi } from '../../../controller/hooks.ts'
import { RightHeader } from '../../header/RightHeader.tsx'
import { ZoomMenu } from '../../header/ZoomMenu.tsx'
import type { CodeSettings } from '../code/CodeLanguageMenu.tsx'
import { useCodeSettings } from '../code/use-code-language.ts'
import '../dev-mode.css'
import { MotionTab, useLayerMotion } from '../motion/MotionTab.tsx'
import { usePluginLanguages } from '../plugins/PluginCode.tsx'
import { PluginsTab } from '../plugins/PluginsTab.tsx'
import { LayerInspector } from './LayerInspector.tsx'
import { PageOverview } from './PageOverview.tsx'
import './inspect.css'

/** The right panel of Dev Mode, which shows developers everything about the selected layer. */
export function DevRightPanel() {
  const t = useT()
  return (
    <div className="dev-panel" data-panel="right" role="region" aria-label={t('Inspect panel')}>
      <RightHeader />
      <InspectTabs />
    </div>
  )
}

// These elements are created only once, so React doesn't render them again when the selection changes.
const ZOOM_MENU = <ZoomMenu />
const PLUGINS_TAB = <PluginsTab />

function InspectTabs() {
  const t = useT()
  const settings = { ...useCodeSettings(), ...usePluginLanguages() }
  // Inspecting a layer takes time, so let the canvas and the Layers panel react to a click first. If the selection
  // changes several times quickly, only the last one is inspected.
  const ed = useEditor()
  const { refs } = useDeferredValue(useEngineSelection(ed.store))
  // Whether this tab is open is part of the editor's UI state, because the navigation rail also has a button for it.
  const plugins = useUi((ui) => ui.devTab === 'plugins')
  const [moves, setMoves] = useState(false)
  const motion = useLayerMotion(refs.length === 1 ? refs[0]! : null)
  const tab = plugins ? 'plugins' : moves && motion ? 'motion' : 'inspect'
  return (
    <>
      <div className="design-tabs">
        <Tabs
          label={t('Inspect panel')}
          value={tab}
          tabs={[
            { value: 'inspect', label: t('Inspect') },
            ...(motion ? [{ value: 'motion' as const, label: t('Motion') }] : []),
            { value: 'plugins', label: t('Plugins') },
          ]}
          onChange={(next) => {
            if (next !== 'plugins') setMoves(next === 'motion')
            ed.ui.set({ devTab: next === 'plugins' ? 'plugins' : 'inspect' })
          }}
        />
        {ZOOM_MENU}
      </div>
      {tab !== 'plugins' && (
        <ScrollArea key={tab} className="dev-scroll">
          {tab === 'motion' ? (
            <MotionTab key={refs[0]} motion={motion!} units={settings.units} />
          ) : (
            <InspectedSelection refs={refs} settings={settings} />
          )}
        </ScrollArea>
      )}
      {/* Always rendered, because the pages of running plugins would be loaded again otherwise. */}
      <div className="dev-plugins-tab" hidden={tab !== 'plugins'}>
        <ScrollArea className="dev-scroll">{PLUGINS_TAB}</ScrollArea>
      </div>
    </>
  )
}

function InspectedSelection({ refs, settings }: { refs: readonly string[]; settings: CodeSettings }) {
  const t = useT()
  const [only] = refs
  if (only === undefined) return <PageOverview settings={settings} />
  if (refs.length > 1) return <EmptyState title={t('{n} layers selected', { n: refs.length })} />
  return <LayerInspector id={only} settings={settings} />
}
