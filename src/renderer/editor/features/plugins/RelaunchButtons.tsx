import { useSyncExternalStore } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { Button } from '../../../design/index.ts'
import { useEditor, useUndoState } from '../../controller/hooks.ts'
import { editorPluginsOf } from './plugins.ts'
import { relaunchButtonsFor } from './relaunch.ts'

export function RelaunchButtons({ nodes }: { nodes: readonly Pick<NodeRecord, 'guid'>[] }) {
  const ed = useEditor()
  useUndoState(ed.store)
  const service = editorPluginsOf(ed)
  useSyncExternalStore(service.subscribe, service.get)
  if (ed.engine.destroyed) return null
  const refs = nodes.map(({ guid }) => guid)
  const left = ed.engine.readNodes(refs, { fields: ['pluginRelaunchData'], rough: true })
  return relaunchButtonsFor(left, service.entries(), service.manifestOf).map(
    ({ ref, command, name, message }) => (
      <div key={`${ref.id} ${command}`} className="plugin-relaunch">
        <Button onClick={() => void service.run(ref, command)}>{name}</Button>
        <span>{message}</span>
      </div>
    ),
  )
}
RelaunchButtons.shows = {}

/**
 * Shows the buttons that plugins have added to the current page, while no layer is selected. A button only appears if
 * the plugin has added it to both the page and the document, whose id is "0:0".
 */
export const PageRelaunchButtons = ({ page }: { page: string }) => (
  <RelaunchButtons nodes={[{ guid: page }, { guid: '0:0' }]} />
)
