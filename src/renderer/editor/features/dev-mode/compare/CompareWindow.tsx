/*
 * Compares a design in an earlier version of the file with its current state. The dialog opens
 * when `ui.compare` is set, loads both document views, and computes the list of changed layers
 * once. The layer chosen from the list is then shown with its images, changed properties and CSS
 * on both sides. The earlier view has to be ended after use, which the loading hook does. A bar
 * above lets people who may annotate mark the changes as done.
 */
import { type CSSProperties, useEffect, useMemo, useState } from 'react'
import type { ComponentPropertyInfo } from '../../../../../../engine/index.ts'
import { layerTypeLabel } from '../../../../../shared/dev/box.ts'
import { diffCodeLines, formatComparedLines } from '../../../../../shared/dev/changes/compare-code.ts'
import {
  diffDesign,
  type LayerChange,
  type VersionReader,
} from '../../../../../shared/dev/changes/compare-design.ts'
import { formatPropertyValue } from '../../../../../shared/dev/changes/values.ts'
import { layerCss } from '../../../../../shared/dev/code.ts'
import { comparisonHint } from '../../../../../shared/dev/review/ready.ts'
import { devStatusForOwnerStatus } from '../../../../../shared/dev/statuses.ts'
import { tx } from '../../../../../shared/i18n/index.ts'
import {
  Badge,
  Button,
  Dialog,
  EmptyState,
  ScrollArea,
  Spinner,
  TextInput,
  useT,
} from '../../../../design/index.ts'
import { nameWithoutFolders } from '../../../components/labels.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import {
  createOpenDocumentView,
  type DocumentView,
  openVersionView,
  readSubtree,
  renderLayerPng,
} from '../../../sides/document-view.ts'
import '../dev-mode.css'
import { useCodeSettings } from '../code/use-code-language.ts'
import { setStatusAndSaveVersion } from '../review/design-status.ts'
import { designStatusOf } from '../review/StatusMenu.tsx'
import { canAnnotate } from '../state.ts'
import { findVersionIdOfStatus } from './marked-version.ts'
import './compare.css'

/** Dialog that shows how a design has changed since it got its development status, such as "Ready for dev". */
export function CompareWindow() {
  const compared = useUi((ui) => ui.compare)
  // The key makes React create a new dialog for another design, so the chosen layer, the typed
  // reason and the loaded versions are not carried over.
  return compared ? <CompareDialog key={compared.ref} design={compared.ref} /> : null
}

/**
 * Whoever holds this result must call `before.end()` when it is no longer needed.
 */
interface ComparedVersions {
  before: DocumentView
  after: DocumentView
  changes: LayerChange[]
}

/**
 * Resolves to null if no version belongs to the status. Errors are passed on to the caller.
 */
async function compareWithStatusVersion(
  ed: EditorController,
  designId: string,
): Promise<ComparedVersions | null> {
  const version = await findVersionIdOfStatus(ed, designId)
  if (!version) return null
  const before = await openVersionView(ed, version)
  const after = createOpenDocumentView(ed)
  const changes = diffDesign(designId, readSubtree(before, designId), readSubtree(after, designId), {
    before: createVersionReader(before),
    after: createVersionReader(after),
  })
  return { before, after, changes }
}

/**
 * Looks up names, blobs and properties in one version. Each side gets its own reader, so a
 * component that was renamed in between appears under its old name on the earlier side.
 */
function createVersionReader({ engine }: DocumentView): VersionReader {
  const componentName = (id: string) => {
    // Prefers the name of the main component, and falls back to the name of the layer itself. The
    // result is null if neither exists.
    const name = engine.componentInfo(id)?.main?.name ?? engine.readNode(id, { fields: ['name'] })?.name
    return name ? nameWithoutFolders(name) : null
  }
  const textOf = ({ type, value, defaultValue }: ComponentPropertyInfo) => {
    // `??` skips null and undefined but keeps `false`, so a switched-off boolean property isn't
    // replaced by its default.
    const plain = value ?? defaultValue ?? ''
    if (typeof plain === 'boolean') return formatPropertyValue('', plain)
    // The value of an INSTANCE_SWAP property is the id of a component. Show the component's name,
    // or the bare id if the component can't be found in this version.
    return (type === 'INSTANCE_SWAP' && componentName(String(plain))) || String(plain)
  }
  return {
    blob: (index) => engine.blob(index) ?? undefined,
    componentName,
    // A layer without component information gets an empty map. Slots are left out.
    properties: (layer) =>
      new Map(
        engine
          .componentInfo(layer)
          ?.properties.filter(({ type }) => type !== 'SLOT')
          .map((property) => [property.name, textOf(property)]),
      ),
  }
}

/**
 * Loads the design as it was when it got its status, and as it is now. Returns undefined while loading, and null if no
 * earlier version was saved.
 */
function useComparedVersions(designId: string): ComparedVersions | null | undefined {
  const ed = useEditor()
  const [sides, setSides] = useState<ComparedVersions | null>()
  useEffect(() => {
    // The dialog may close before or after loading has finished. If it closes before, the result
    // is ended as soon as it arrives and never reaches the state. If it closes after, `end` has
    // been replaced by then and the cleanup ends the view.
    let open = true
    let end = () => {}
    compareWithStatusVersion(ed, designId).then(
      (found) => {
        if (!open) return found?.before.end()
        end = () => found?.before.end()
        setSides(found)
      },
      (error) => {
        // A failure leads to the same message as a missing version, so the log is the place where
        // the two can be told apart.
        console.error('editor: no comparison', error)
        if (open) setSides(null)
      },
    )
    return () => {
      open = false
      end()
    }
  }, [ed, designId])
  return sides
}

function CompareDialog({ design }: { design: string }) {
  const t = useT()
  const ed = useEditor()
  const sides = useComparedVersions(design)
  const [chosen, choose] = useState(0)
  const close = () => ed.ui.set({ compare: null })
  // Undefined while loading, without an earlier version, and if the list is empty. The first two
  // cases are handled before it is checked below, so there it means that nothing has changed.
  const change = sides?.changes[chosen]
  return (
    <Dialog title={t('Compare changes')} size="large" open onClose={close} className="dev-compare">
      <ReviewBar design={design} onDone={close} />
      {sides === undefined ? (
        // Focus this element instead of the text field above. In the field, Escape would only remove the focus, and the
        // dialog would stay open.
        <div className="dev-compare-empty" data-autofocus tabIndex={-1}>
          <Spinner />
        </div>
      ) : !sides ? (
        <EmptyState
          title={t('There is nothing to compare with')}
          body={t('No version of the file was kept when this design got its status.')}
        />
      ) : !change ? (
        <EmptyState title={t('Nothing has changed since this design got its status')} />
      ) : (
        <div className="dev-compare-body">
          <ScrollArea role="listbox" aria-label={t('Changed layers')}>
            {sides.changes.map(({ id, name, type, kind, depth }, i) => (
              <button
                key={id}
                type="button"
                role="option"
                aria-selected={i === chosen}
                data-kind={kind}
                style={{ '--depth': depth } as CSSProperties}
                onClick={() => choose(i)}
              >
                <span>{name || t(layerTypeLabel({ type: type as 'FRAME' }))}</span>
                <small>{tx('layer', kind)}</small>
              </button>
            ))}
          </ScrollArea>
          <ChangedLayer key={change.id} change={change} sides={sides} />
        </div>
      )}
    </Dialog>
  )
}

/**
 * Says that the design has changed since it got its status. People who can edit the file can mark the changes as
 * finished here.
 */
function ReviewBar({ design, onDone }: { design: string; onDone: () => void }) {
  const t = useT()
  const ed = useEditor()
  const [reason, setReason] = useState('')
  // Read once, when the bar first appears. A later change of the status doesn't update the bar
  // while the dialog stays open.
  const [{ workflow, status }] = useState(() => designStatusOf(ed, design))
  // Without this permission, the badge and the hint are still shown, but not the text field and
  // the button.
  const marks = useUi(() => canAnnotate(ed))
  const hint = comparisonHint(workflow, t)
  if (!hint || status !== 'CHANGED') return null
  const done = () => {
    // A reason that consists of spaces becomes empty, and `description` is then left out
    // altogether.
    const description = reason.trim()
    // The development status follows from the workflow status. 'NONE' is passed on as null.
    const dev = devStatusForOwnerStatus(workflow)
    setStatusAndSaveVersion(ed, [design], dev === 'NONE' ? null : dev, {
      workflow,
      changesDone: true,
      ...(description && { description }),
    })
    // Closes the dialog immediately, without waiting for a result of the saving.
    onDone()
  }
  return (
    <div className="dev-review">
      <Badge tone="warning">{t('Changed')}</Badge>
      <p>{hint}</p>
      {marks && (
        <>
          <TextInput
            label={t('Reason')}
            placeholder={t('Add a reason (optional)')}
            value={reason}
            onChange={setReason}
          />
          <Button variant="primary" onClick={done}>
            {t('Done with changes')}
          </Button>
        </>
      )}
    </div>
  )
}

/**
 * Shows one changed layer on both sides. The caller uses the layer's id as the key, so each layer
 * gets a new component, and the code is scrolled to its first change again.
 */
function ChangedLayer({
  change,
  sides: { before, after },
}: {
  change: LayerChange
  sides: ComparedVersions
}) {
  const t = useT()
  // In the table below, `before` and `after` are the values of a single change. They hide the
  // document views of the same names there.
  const { id, changes } = change
  const { units } = useCodeSettings()
  // A layer that can't be read in one version counts as empty code, for example if it was added or
  // deleted since. The code is compared again when the user changes the units.
  const code = useMemo(() => {
    const css = ({ doc }: DocumentView) => {
      const input = doc.readInspectInput(id)
      return input ? layerCss(input, units) : ''
    }
    return diffCodeLines(css(before), css(after))
  }, [id, before, after, units])
  // The first character of each line becomes its `data-sign`, for example "+". Lines that are
  // empty or start with a space get no such attribute, which is how `scrollToFirstChange` finds
  // the first changed line.
  const columns = [
    { title: t('Previous'), side: before, text: formatComparedLines(code.before, '-') },
    { title: t('Current'), side: after, text: formatComparedLines(code.after, '+') },
  ]
  return (
    <ScrollArea className="dev-changed">
      <div className="dev-sides">
        {columns.map(({ title, side }) => (
          <figure key={title}>
            <figcaption>{title}</figcaption>
            <LayerImage side={side} layer={id} />
          </figure>
        ))}
      </div>
      {changes.length > 0 && (
        <table>
          <tbody>
            {changes.map(({ field, label, property, before, after, layer }) => (
              <tr key={`${layer?.id} ${field}`}>
                <th scope="row">
                  {layer && `${layer.name} · `}
                  {property ?? tx('paint', label)}
                </th>
                <td>
                  <del>{tx('layer', before)}</del>
                </td>
                <td>
                  <ins>{tx('layer', after)}</ins>
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
      <div className="dev-sides" ref={scrollToFirstChange}>
        {columns.map(({ title, text }) => (
          <pre key={title} aria-label={title}>
            {text.split('\n').map((line, i) => (
              <span key={i} data-sign={line[0]?.trim() || undefined}>
                {`${line}\n`}
              </span>
            ))}
          </pre>
        ))}
      </div>
    </ScrollArea>
  )
}

/** Scrolls the old and the new code to the first changed line. The two lines above it stay visible. */
function scrollToFirstChange(sides: HTMLDivElement | null) {
  // React calls this with the element on mounting and with null on unmounting. Because the
  // function is defined outside the component, it stays the same between renders. An inline
  // function would run at each render and undo the user's scrolling.
  const line = sides?.querySelector<HTMLElement>('[data-sign]')
  if (!sides || !line) return
  const { top, height } = line.getBoundingClientRect()
  const place = top - line.parentElement!.getBoundingClientRect().top - 3 * height
  for (const code of sides.children) code.scrollTop = place
}

function LayerImage({ side, layer }: { side: DocumentView; layer: string }) {
  const t = useT()
  // Undefined while the image is rendered, and null if there is none. Only null shows the text
  // "Not there".
  const [address, setAddress] = useState<string | null>()
  useEffect(() => {
    let made: string | null = null
    let wanted = true
    void renderLayerPng(side, layer).then((bytes) => {
      // If the image arrives after unmounting, no object URL is created, because the cleanup has
      // already run and would never revoke it.
      if (!wanted) return
      made = bytes && URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: 'image/png' }))
      setAddress(made)
    })
    return () => {
      wanted = false
      // An object URL keeps the image's data in memory until it is revoked.
      if (made) URL.revokeObjectURL(made)
    }
  }, [side, layer])
  if (address) return <img src={address} alt="" draggable={false} />
  return <span>{address === null && t('Not there')}</span>
}
