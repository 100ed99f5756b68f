/*
 * Renders what goes along with a message as small chips: selected layers, files and images. The
 * chips appear with a remove button if the caller passes `onRemove`, and without one otherwise.
 * Images are shown as tiles that open a lightbox, which starts with the thumbnail and swaps in the
 * larger preview once the agents object has delivered it. While the lightbox is open, it takes the
 * Escape key before other parts of the editor get it.
 */
import { useEffect, useState } from 'react'
import type { ChatAttachment } from '../../../../../shared/agents/attachments.ts'
import type { ContextItem } from '../../../../../shared/agents/chats.ts'
import {
  Badge,
  Icon,
  IconButton,
  type IconName,
  Portal,
  Spinner,
  tooltipProps,
  useT,
} from '../../../../design/index.ts'
import { formatBytes } from '../../../../transfers/texts.ts'
import { useAgents } from '../agents-context.ts'

/** Small labels for the layers and files that are sent with a message. */

const TYPE_ICON: Readonly<Record<string, IconName>> = {
  FRAME: '16.frame',
  GROUP: '16.group',
  SECTION: '16.section',
  SLICE: '16.slice',
  TEXT: '16.text',
  RECTANGLE: '16.rectangle',
  ELLIPSE: '16.ellipse',
  LINE: '16.line',
  STAR: '16.star',
  POLYGON: '16.polygon',
  VECTOR: '16.vector',
  BOOLEAN_OPERATION: '16.boolean.union',
  COMPONENT: '16.component',
  COMPONENT_SET: '16.component.set',
  INSTANCE: '16.instance',
}

/**
 * With 5 layers, 3 chips and "+2" are shown. With exactly 3 there is no number.
 */
const MAX_CONTEXT_CHIPS = 3

/**
 * `onRemove` gets the id of the layer whose button was clicked.
 */
interface ContextChipsProps {
  context: readonly ContextItem[]
  onRemove?: (id: string) => void
}

/** Shows the first layers that are sent with a message, and the number of all others. */
export const ContextChips = ({ context, onRemove }: ContextChipsProps) =>
  context.length > 0 && (
    <div className="agent-chips">
      {context.slice(0, MAX_CONTEXT_CHIPS).map((item) => (
        <ContextChip key={item.id} item={item} onRemove={onRemove && (() => onRemove(item.id))} />
      ))}
      {context.length > MAX_CONTEXT_CHIPS && <small>+{context.length - MAX_CONTEXT_CHIPS}</small>}
    </div>
  )

function ContextChip({ item, onRemove }: { item: ContextItem; onRemove?: () => void }) {
  const t = useT()
  // A layer without a name is called by its type, such as "text". A type that isn't in `TYPE_ICON`
  // gets the frame icon, and the check for own properties keeps a type such as "constructor" from
  // matching something inherited.
  const { name, type, width, height, format } = item
  // Rounded for display only: 99.6 by 40.2 becomes "100 × 40".
  const size = `${Math.round(width)} × ${Math.round(height)}`
  return (
    <span className="agent-chip" {...tooltipProps(format ? `${t(format)} · ${size}` : size)}>
      <Icon name={Object.hasOwn(TYPE_ICON, type) ? TYPE_ICON[type]! : '16.frame'} />
      <span className="agent-chip-name">{name || type.toLowerCase()}</span>
      {format && <Badge>{t(format)}</Badge>}
      {onRemove && (
        <IconButton icon="16.close" label={t('Remove from context')} tooltip={false} onClick={onRemove} />
      )}
    </span>
  )
}

const isImage = ({ mime }: Pick<ChatAttachment, 'mime'>) => mime.startsWith('image/')

/** Returns the common name of a file's type, such as "PDF" or "JPG". */
export function fileTypeName({ mime }: Pick<ChatAttachment, 'mime'>): string {
  if (mime === 'application/pdf') return 'PDF'
  // "image/png" becomes "PNG". "image/jpeg" becomes "JPEG" first and is then shortened to "JPG".
  const kind = mime.replace('image/', '').toUpperCase()
  return kind === 'JPEG' ? 'JPG' : kind
}

export function AttachmentChip({ file, onRemove }: { file: ChatAttachment; onRemove?: () => void }) {
  const t = useT()
  const [isOpen, setOpen] = useState(false)
  const { name, size, thumb } = file
  const about = tooltipProps([name, fileTypeName(file), formatBytes(size)].join(' · '))
  // Made once for both forms of the chip. In the tile it stands next to the button that opens the
  // image, because HTML doesn't allow a button inside another.
  const remove = onRemove && (
    <IconButton icon="16.close" label={t('Remove {name}', { name })} tooltip={false} onClick={onRemove} />
  )
  if (!isImage(file))
    return (
      <span className="agent-chip" {...about}>
        <Icon name="16.document" />
        <span className="agent-chip-name">{name}</span>
        {size > 0 && <small>{formatBytes(size)}</small>}
        {remove}
      </span>
    )
  return (
    <span className="agent-tile" {...about}>
      <button type="button" aria-label={t('Open {name}', { name })} onClick={() => setOpen(true)}>
        {thumb ? <img src={thumb} alt="" draggable={false} /> : <Icon name="24.image" />}
      </button>
      {remove}
      {isOpen && <AttachmentLightbox file={file} onClose={() => setOpen(false)} />}
    </span>
  )
}

/** Shows an attached image in full size. A click anywhere closes it. */
function AttachmentLightbox({ file, onClose }: { file: ChatAttachment; onClose: () => void }) {
  const t = useT()
  const agents = useAgents()
  // Null until the preview has arrived. Until then the thumbnail is shown, or a spinner if there
  // is none.
  const [preview, setPreview] = useState<string | null>(null)
  useEffect(() => {
    // Set when the lightbox closes or gets another file, so that a preview that arrives late is
    // dropped and can't replace the picture of the newer file.
    let isGone = false
    // If loading fails or finds nothing, the thumbnail stays and no error is shown.
    agents.attachmentPreview(file).then(
      (found) => !isGone && found && setPreview(found),
      () => {},
    )
    return () => {
      isGone = true
    }
  }, [agents, file])
  useEffect(() => {
    // capture the key press, so that Escape closes only the image and isn't also handled by the canvas or the panel
    const onKey = (event: KeyboardEvent) => {
      // During text composition Escape belongs to the input method, so it doesn't close the image.
      if (event.key !== 'Escape' || event.isComposing) return
      event.preventDefault()
      // Also holds back listeners that were added to the window after this one, which
      // `stopPropagation` alone would still let run.
      event.stopImmediatePropagation()
      onClose()
    }
    window.addEventListener('keydown', onKey, { capture: true })
    // The listener is only removed if the same function and the same `capture` value are given.
    // The tile passes a new `onClose` with each render, so this happens often and not only on
    // closing.
    return () => window.removeEventListener('keydown', onKey, { capture: true })
  }, [onClose])
  const picture = preview ?? file.thumb
  return (
    <Portal theme="dark">
      <div
        className="agent-lightbox"
        role="dialog"
        aria-modal="true"
        aria-label={file.name}
        onClick={onClose}
      >
        {picture ? <img src={picture} alt="" draggable={false} /> : <Spinner size={24} />}
        <footer>
          <span>{file.name}</span>
          <button type="button" className="agent-lightbox-close" autoFocus onClick={onClose}>
            {t('Close')}
          </button>
        </footer>
      </div>
    </Portal>
  )
}
