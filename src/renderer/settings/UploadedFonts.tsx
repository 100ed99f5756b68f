/*
 * Lists the user's uploaded fonts with a sample drawn in each, and uploads or removes them through
 * the desktop bridge. Each upload or removal answers with a new list, which replaces the shown one
 * and makes the hook load the faces it doesn't know yet. Which faces are loaded is kept in a map
 * outside the component, so reopening the settings doesn't load them again. Without the bridge
 * nothing is rendered.
 */
import { useEffect, useState } from 'react'
import type { FontCalls, UploadedFace } from '../../shared/fonts/calls.ts'
import { Button, Dialog, IconButton, ignoreDoubleClick, showToast, useT } from '../design/index.ts'
import { bridgeFor } from '../files/desktop.ts'
import { runOrShowError, useLoadedData } from '../load-and-run.ts'
import { LoadingOrError } from './LoadingOrError.tsx'
import { SettingsSection } from './SettingsSection.tsx'

/**
 * Takes the home bridge's font calls if there are any, otherwise the editor's. Undefined means
 * that neither offers them.
 */
const getFontCalls = (): FontCalls | undefined => bridgeFor.home()?.fonts ?? bridgeFor.editor()?.fonts

/**
 * Builds the family name under which a face is registered in the page. It includes weight and
 * slant because several styles can share an id: id "abc" at weight 700 in italic gives
 * "quorix-uploaded-abc-700-i".
 */
const faceName = ({ id, weight, italic }: UploadedFace) =>
  `quorix-uploaded-${id}-${weight}-${italic ? 'i' : 'n'}`

/**
 * Whether each uploaded font is ready to use in this page, by the name of its font face. False while it is being
 * loaded, or if that has failed.
 */
const loadedFaces = new Map<string, boolean>()

/** Loads uploaded fonts into the page. Returns the names of the loaded fonts, which can then show their sample text. */
function useLoadedFontNames(
  fonts: readonly UploadedFace[],
  calls: FontCalls | undefined,
): ReadonlySet<string> {
  // The count itself is never read. Changing it forces a render, because React doesn't notice
  // changes in the map.
  const [, setLoaded] = useState(0)
  useEffect(() => {
    // Cleanup stops only the render request. A load under way still finishes and records its
    // result in the map, where a later mount finds it.
    let isShown = true
    for (const font of fonts) {
      const name = faceName(font)
      // Tests for an entry, not for its value, so a face that is still loading is skipped as well.
      if (!calls || loadedFaces.has(name)) continue
      // Marked before the first await, so that an effect run during the load finds the entry and
      // doesn't add the same face twice.
      loadedFaces.set(name, false)
      const load = async () => {
        const bytes = (await calls.read({ id: font.id })) as Uint8Array<ArrayBuffer>
        // The face claims the whole weight range, so whatever weight the sample asks for matches
        // it and the browser doesn't add synthetic bold. The real weight is already part of the
        // name.
        const face = new FontFace(name, bytes, {
          weight: '1 1000',
          style: font.italic ? 'italic' : 'normal',
        })
        // The face is added only once it has loaded, and marked as ready after that, so a sample
        // becomes visible only when its font can be drawn.
        document.fonts.add(await face.load())
        loadedFaces.set(name, true)
        if (isShown) setLoaded((count) => count + 1)
      }
      // a font that can't be loaded shows no sample
      load().catch(() => {})
    }
    return () => {
      isShown = false
    }
  }, [fonts, calls])
  // Holds the ready faces of the whole map, which may include fonts no longer listed. That does no
  // harm, since callers only look up the names of listed fonts.
  return new Set([...loadedFaces].flatMap(([name, isLoaded]) => (isLoaded ? [name] : [])))
}

/**
 * One shared empty list. A new array on each render would change the effect's dependency and run
 * it again every time.
 */
const NO_FONTS: readonly UploadedFace[] = []

/** Lists fonts that the user uploaded to Mirelo without installing them in the system. */
export function UploadedFonts() {
  const t = useT()
  const [calls] = useState(getFontCalls)
  const { data, error, setData: setFonts, load } = useLoadedData(async () => (await calls?.uploaded()) ?? [])
  const fonts = data ?? NO_FONTS
  const [busy, setBusy] = useState(false)
  const [removing, setRemoving] = useState<UploadedFace | null>(null)
  const drawn = useLoadedFontNames(fonts, calls)

  // Runs a change with the buttons busy and takes over the list it returns. Null, as after a
  // cancelled upload, leaves the list as it is, and so does a failure. An empty array is truthy,
  // so removing the last font does empty the list.
  const run = async (change: (calls: FontCalls) => Promise<UploadedFace[] | null>) => {
    if (!calls) return
    setBusy(true)
    const done = await runOrShowError(() => change(calls))
    if (done?.value) setFonts(done.value)
    setBusy(false)
  }
  const upload = () =>
    run(async (calls) => {
      const answer = await calls.upload()
      if ('cancelled' in answer) return null
      // An upload can succeed in part: the unreadable files are named in a toast, and the returned
      // list is still shown.
      if (answer.failed.length > 0)
        showToast({
          kind: 'error',
          message: t('Couldn’t upload {files}: not a font file we can read', {
            files: answer.failed.join(', '),
          }),
        })
      return answer.fonts
    })
  // only the desktop application can store uploaded fonts
  if (!calls) return null
  // Decides whether removal needs a confirmation. A file that holds three listed styles gives 3
  // and opens the dialog, because all three go together; a file with one style is removed at once.
  const countStylesInFile = (font: UploadedFace) =>
    fonts.filter(({ fileName }) => fileName === font.fileName).length
  // Closes the confirmation first, if there is one, so the dialog doesn't stay open during the
  // request.
  const remove = (font: UploadedFace) => {
    setRemoving(null)
    void run((calls) => calls.removeUploaded({ id: font.id }))
  }
  return (
    <SettingsSection title={t('Your uploaded fonts')}>
      <p>
        {t(
          'Upload fonts for your personal use. These fonts will be available across the files you view or edit.',
        )}
      </p>
      {error !== null && <LoadingOrError error={error} onRetry={load} />}
      {fonts.length > 0 && (
        <ul className="settings-list" aria-label={t('Your uploaded fonts')}>
          {fonts.map((font) => {
            // Must be the same name the face was registered under. Until that face is ready the
            // sample is hidden but keeps its space, so the row doesn't shift or show a fallback
            // font.
            const name = faceName(font)
            const title = `${font.family} ${font.style}`
            return (
              <li key={`${font.id} ${font.style}`} data-uploaded-font={font.id}>
                <div>
                  <b>{font.family}</b>
                  <span>{font.style}</span>
                </div>
                <span
                  aria-hidden
                  className="settings-font-sample"
                  style={{
                    fontFamily: `"${name}"`,
                    fontWeight: font.weight,
                    fontStyle: font.italic ? 'italic' : undefined,
                    visibility: drawn.has(name) ? undefined : 'hidden',
                  }}
                >
                  Rag 123
                </span>
                <IconButton
                  icon="24.trash"
                  label={t('Remove {font}', { font: title })}
                  disabled={busy}
                  onClick={ignoreDoubleClick(() =>
                    countStylesInFile(font) > 1 ? setRemoving(font) : remove(font),
                  )}
                />
              </li>
            )
          })}
        </ul>
      )}
      <div className="settings-actions">
        <Button loading={busy} onClick={() => void upload()}>
          {t('Upload font')}
        </Button>
      </div>
      {removing && (
        <Dialog
          open
          title={t('Remove font?')}
          onClose={() => setRemoving(null)}
          footer={
            <>
              <Button onClick={() => setRemoving(null)}>{t('Cancel')}</Button>
              <Button variant="destructive" onClick={() => remove(removing)}>
                {t('Remove')}
              </Button>
            </>
          }
        >
          {t('{file} holds {n} styles. They are removed together.', {
            file: removing.fileName,
            n: countStylesInFile(removing),
          })}
        </Dialog>
      )}
    </SettingsSection>
  )
}
