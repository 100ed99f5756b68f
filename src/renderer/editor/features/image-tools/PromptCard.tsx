/*
 * Collects a prompt, an optional reference image and a model, and passes them to `makeImage` or
 * `editWithPrompt`, depending on `kind`. Reference images arrive by file picker, paste or drop,
 * and all go through `take`. The settings and the list of routes load after the card appears, so
 * it must also work while they are still null.
 */
import { type DragEvent, useEffect, useRef, useState } from 'react'
import { type ImageRouteEntry, selectImageRoute } from '../../../../shared/ai/images.ts'
import type { AiSettingsView } from '../../../../shared/ai/settings.ts'
import { pickFiles } from '../../../boot/pick-files.ts'
import { Button, formatShortcut, IconButton, Select, TextArea, useT } from '../../../design/index.ts'
import { useDraft } from '../../../form-drafts.ts'
import { useEditor, useStoreSlice } from '../../controller/hooks.ts'
import { chooseImageRoute } from '../../image-tools/provider-images.ts'
import type { ImageTools } from '../../image-tools/tools.ts'
import { imageProviderOptions } from './provider-options.ts'

const REFERENCES = 'image/png,image/jpeg,image/webp,image/gif'

/**
 * The bytes are sent with the prompt. The object URL is only for the preview and must be revoked
 * when the reference is replaced or the card closes.
 */
interface Reference {
  bytes: Uint8Array<ArrayBuffer>
  url: string
}

/** Card in which the user describes a new image, or how to change an existing one. */
export function PromptCard({ tools, kind }: { tools: ImageTools; kind: 'make' | 'edit' }) {
  const t = useT()
  const { busy, target } = useStoreSlice(tools.state, (state) => state)
  // The key contains the kind and the file, so drafts for making and editing don't overwrite each
  // other.
  const [prompt, setPrompt, forget] = useDraft(`image-${kind}:${useEditor().source.fileKey}`, '')
  const [reference, setReference] = useState<Reference | null>(null)
  const [dropping, setDropping] = useState(false)
  const [settings, setSettings] = useState<AiSettingsView | null>(null)
  const [routes, setRoutes] = useState<ImageRouteEntry[] | null>(null)
  const [route, setRoute] = useState('')
  const card = useRef<HTMLElement>(null)
  const action = kind === 'make' ? 'make-image' : 'edit-image'
  const { api } = tools.env.hooks

  useEffect(() => {
    // The requests can finish after the card has closed or `action` has changed. The cleanup
    // clears this flag so that late answers are ignored.
    let shown = true
    void api?.settings().then(
      (value) => shown && setSettings(value),
      () => {},
    )
    void api?.imageRoutes().then(
      (value) => shown && setRoutes(value),
      () => {},
    )
    void chooseImageRoute({ api }, action).then((found) => {
      // Keeps a model that the user picked before this answer arrived.
      if (shown) setRoute((chosen) => chosen || found.route.providerId)
    })
    return () => {
      shown = false
    }
  }, [api, action])
  useEffect(() => card.current?.querySelector('textarea')?.focus(), [])
  // The cleanup closes over the old reference, so it frees the previous URL after a replacement
  // and the last one on unmount.
  useEffect(() => () => void (reference && URL.revokeObjectURL(reference.url)), [reference])

  const take = async (file: File | null | undefined) => {
    if (!file?.type.startsWith('image/')) return
    // The file type is only a claim, so decode the image to find out whether it can be read. The
    // bitmap isn't needed afterwards and is closed to free its memory. An unreadable file leaves
    // the current reference in place.
    const readable = await createImageBitmap(file).catch(() => null)
    readable?.close()
    if (readable)
      setReference({ bytes: new Uint8Array(await file.arrayBuffer()), url: URL.createObjectURL(file) })
  }
  const text = prompt.trim()
  const send = async () => {
    // The keyboard shortcut calls this directly, so the button's disabled state isn't enough to
    // prevent empty or repeated requests.
    if (!text || busy) return
    const chosen = settings && selectImageRoute(settings, { action })
    // The model from the settings belongs to one provider. If the settings select provider A but
    // the user chose B, only B's ID is sent, without a model.
    const model = chosen?.providerId === route ? chosen.model : undefined
    const options = {
      reference: reference?.bytes,
      ...(route && { route: { providerId: route, ...(model && { model }) } }),
    }
    const isDone = await (kind === 'make'
      ? tools.makeImage(text, { ...options, target })
      : tools.editWithPrompt(text, options))
    // The draft is kept after a failed or cancelled run, so the user can try again without
    // retyping.
    if (isDone) forget()
  }
  const reason = routes?.find(({ providerId, available }) => providerId === route && !available)?.reason
  const title = kind === 'make' ? t('Make an image') : t('Edit with prompt')
  // Browsers only allow a drop if the dragover event's default is prevented. On drop, the same
  // handler stops the browser from opening the file.
  const drag = (over: boolean) => (event: DragEvent) => {
    event.preventDefault()
    event.stopPropagation()
    setDropping(over)
  }
  return (
    <section
      ref={card}
      role="dialog"
      aria-label={title}
      data-image-prompt={kind}
      data-drop={dropping ? '' : undefined}
      className="image-prompt"
      onKeyDown={(event) => {
        // Typed letters must not trigger the editor's shortcuts.
        event.stopPropagation()
        if (event.key === 'Escape') tools.close()
      }}
      onPaste={(event) => {
        const [file] = event.clipboardData.files
        // Without a file, the paste continues as normal text.
        if (!file) return
        event.preventDefault()
        void take(file)
      }}
      onDragOver={drag(true)}
      onDragLeave={drag(false)}
      onDrop={(event) => {
        drag(false)(event)
        void take(event.dataTransfer.files[0])
      }}
    >
      <header>
        {title}
        <IconButton icon="24.close.small" label={t('Close')} onClick={() => tools.close()} />
      </header>
      <TextArea
        label={t('Prompt')}
        placeholder={kind === 'make' ? t('Describe the image you want') : t('Describe your edit')}
        minRows={2}
        maxRows={6}
        value={prompt}
        onChange={setPrompt}
        onExit={(reason) => reason === 'escape' && tools.close()}
        onKeyDownCapture={(event) => {
          // Enter alone still starts a new line. The capture phase handles the shortcut before the
          // text area sees the key.
          if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return
          event.preventDefault()
          event.stopPropagation()
          void send()
        }}
      />
      {reason && <p className="image-prompt-reason">{reason}</p>}
      <footer>
        <IconButton
          icon="24.plus"
          label={t('Add a reference image')}
          onClick={async () => void take((await pickFiles(REFERENCES, false))[0])}
        />
        {reference && <img src={reference.url} alt={t('Reference image')} title={t('Reference image')} />}
        <Select
          label={t('Model')}
          variant="ghost"
          width="hug"
          value={route || null}
          options={imageProviderOptions(settings, routes)}
          onChange={setRoute}
        />
        {busy && (
          <Button variant="ghost" onClick={() => tools.cancel()}>
            {t('Cancel')}
          </Button>
        )}
        <Button
          variant="primary"
          disabled={!text}
          loading={busy !== null}
          onClick={() => void send()}
          tooltip={t('Send')}
          shortcut={formatShortcut(['mod', 'enter'])}
        >
          {t('Send')}
        </Button>
      </footer>
    </section>
  )
}
