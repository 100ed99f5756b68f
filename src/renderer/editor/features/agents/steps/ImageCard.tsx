import { useContext, useEffect, useRef, useState } from 'react'
import type { ImageCard as Picture } from '../../../../../shared/agents/chats.ts'
import { useT } from '../../../../design/index.ts'
import { EditorContext } from '../../../controller/controller.ts'
import { useBlobUrl } from '../../../images/blob-url.ts'

/** How long a placed image may take to load before it is shown without its fade-in, in ms. */
const MAX_LOADING_MS = 4000
/** The duration of the fade-in, in ms. It has to match `--ds-duration-reveal`, which is used on the canvas. */
const FADE_IN_MS = 700

/** Returns the ratio of width to height for an image's card, limited so that extreme formats remain visible. */
const limitAspectRatio = (aspect: number): number => Math.min(4, Math.max(0.25, aspect || 1))

/** An image that is part of an answer, from the start of its generation until it has been placed in the file. */
export function ImageCard({ image }: { image: Picture }) {
  const t = useT()
  const { state, aspect, hash } = image
  const images = useContext(EditorContext)?.source.images ?? null
  const url = useBlobUrl(images, state === 'placed' ? hash : undefined)
  const [reveal, setReveal] = useState<'none' | 'waiting' | 'playing'>('none')
  const before = useRef(state)
  useEffect(() => {
    const wasBusy = before.current === 'generating' || before.current === 'ready'
    before.current = state
    if (state === 'placed' && wasBusy) setReveal('waiting')
  }, [state])
  useEffect(() => {
    if (reveal === 'none') return
    const timer = setTimeout(() => setReveal('none'), reveal === 'waiting' ? MAX_LOADING_MS : FADE_IN_MS)
    return () => clearTimeout(timer)
  }, [reveal])

  const isVeiled = state === 'generating' || state === 'ready' || state === 'cancelled' || reveal !== 'none'
  const caption =
    state === 'generating' || state === 'cancelled'
      ? t('Making an image…')
      : state === 'ready' || reveal !== 'none'
        ? t('Placing the image…')
        : state === 'failed' && t('Image not placed')
  return (
    <figure className="agent-image" data-state={state} style={{ aspectRatio: limitAspectRatio(aspect) }}>
      {url && (
        <img
          src={url}
          alt=""
          draggable={false}
          onLoad={() => setReveal((now) => (now === 'waiting' ? 'playing' : now))}
        />
      )}
      {isVeiled && <span className="agent-veil" data-leaving={reveal === 'playing' ? '' : undefined} />}
      {caption && <figcaption>{caption}</figcaption>}
    </figure>
  )
}
