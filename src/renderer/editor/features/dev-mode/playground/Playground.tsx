/*
 * Shows a dialog with a temporary document that holds one instance of a component, drawn on the
 * dialog's own canvas. An effect builds the document and puts it in state. The properties below
 * the canvas then get that document's editor through EditorContext, so the shared property
 * controls change the copy and not the open file. Each document that gets built must be ended
 * once, whether or not it was ever shown.
 */
import { useEffect, useRef, useState } from 'react'
import { Button, Dialog, EmptyState, ScrollArea, Spinner, useT, useTheme } from '../../../../design/index.ts'
import { readInstanceInfo } from '../../../components/instance-model.ts'
import { EditorContext } from '../../../controller/controller.ts'
import { useEditor, useNodes, useUi } from '../../../controller/hooks.ts'
import { InstanceProperties } from '../../../panel/components/InstanceProperties.tsx'
import '../dev-mode.css'
import { createPlaygroundDocument, type PlaygroundDocument } from './playground-document.ts'
import './playground.css'

/** Dialog in which developers can try out the properties of a component. */
export function Playground() {
  const layer = useUi((ui) => ui.playground)
  // The key gives each layer a fresh dialog, so no state of the previous component is carried
  // over.
  return layer ? <PlaygroundDialog key={layer} layer={layer} /> : null
}

function PlaygroundDialog({ layer }: { layer: string }) {
  const t = useT()
  const ed = useEditor()
  const canvas = useRef<HTMLCanvasElement>(null)
  const { resolved: theme } = useTheme()
  // Raising the number gives the canvas a new key and reruns the effect, so a reset builds a new
  // document on a new canvas.
  const [round, setRound] = useState(0)
  // Undefined while the document is being built, null if that failed.
  const [scratch, setScratch] = useState<PlaygroundDocument | null>()
  useEffect(() => {
    let open = true
    let made: PlaygroundDocument | null = null
    void createPlaygroundDocument(ed, layer, canvas.current!, theme === 'light' ? 'LIGHT' : 'DARK').then(
      (built) => {
        // The dialog was closed or reset during the build. The cleanup had nothing to end yet, so
        // the late document is ended here.
        if (!open) return built?.end()
        made = built
        setScratch(built)
      },
    )
    return () => {
      open = false
      made?.end()
      // Brings back the spinner and removes the properties, whose editor has just ended.
      setScratch(undefined)
    }
  }, [ed, layer, round, theme])
  const close = () => ed.ui.set({ playground: null })
  return (
    <Dialog
      title={t('Component playground')}
      size="large"
      open
      onClose={close}
      className="dev-playground"
      footer={<Button onClick={() => setRound(round + 1)}>{t('Reset')}</Button>}
    >
      <div className="dev-playground-canvas">
        <canvas key={round} ref={canvas} id={`playground-${round}`} />
        {scratch === undefined && <Spinner />}
      </div>
      {scratch === null && <EmptyState title={t("This component can't be tried out")} />}
      {scratch && (
        <EditorContext value={scratch.ed}>
          <ScrollArea>
            <PlaygroundProperties instance={scratch.instance} />
          </ScrollArea>
        </EditorContext>
      )}
    </Dialog>
  )
}

function PlaygroundProperties({ instance }: { instance: string }) {
  const t = useT()
  const ed = useEditor()
  const [node] = useNodes([instance])
  if (!node) return null
  const { rows, nested } = readInstanceInfo(ed, node)
  return (
    <section aria-label={t('Properties')}>
      <h3>{node.name}</h3>
      {rows.length + nested.length > 0 ? (
        <InstanceProperties node={node} />
      ) : (
        <p className="dev-hint">{t('This component has no properties.')}</p>
      )}
    </section>
  )
}
