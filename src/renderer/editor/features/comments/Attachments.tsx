/*
 * Shows the files attached to a comment, as small thumbnails and in a viewer that covers the
 * window. Both get their data by content hash from the image store through `useBlobUrl`, and leave
 * out the picture as long as there is no URL. The viewer holds the current position and handles
 * the keyboard, while `AttachmentMedia` renders the one file that is shown.
 */
import { useEffect, useState } from 'react'
import { isAttachmentVideo } from '../../../../shared/comments/attachments.ts'
import type { CommentAttachment } from '../../../../shared/comments/records.ts'
import { Button, IconButton, Portal, useT } from '../../../design/index.ts'
import { useBlobUrl } from '../../images/blob-url.ts'
import type { ImageStore } from '../../source/document-source.ts'
import { fitIntoWindow } from './attachments.ts'

interface AttachmentThumbProps {
  images: ImageStore
  file: CommentAttachment
  size: number
  /**
   * Without this callback the thumbnail's button is disabled.
   */
  onOpen?: () => void
  /**
   * Without this callback there is no remove button.
   */
  onRemove?: () => void
}

export function AttachmentThumb({ images, file, size, onOpen, onRemove }: AttachmentThumbProps) {
  const t = useT()
  const isVideo = isAttachmentVideo(file.mime)
  // A video that has a preview image shows that image, which is read as PNG. An image shows its
  // own file.
  const url = useBlobUrl(images, (isVideo && file.thumb) || file.sha1, isVideo ? 'image/png' : file.mime)
  return (
    <span className="comment-thumb" style={{ width: size, height: size }}>
      <button type="button" aria-label={file.name} disabled={!onOpen} onClick={onOpen}>
        {url && <img src={url} alt="" draggable={false} />}
        {isVideo && <b>▶</b>}
      </button>
      {onRemove && (
        <IconButton
          icon="16.close"
          label={t('Remove {name}', { name: file.name })}
          tooltip={false}
          onClick={onRemove}
        />
      )}
    </span>
  )
}

interface AttachmentViewerProps {
  images: ImageStore
  list: readonly CommentAttachment[]
  at: number
  onClose: () => void
}

/** Shows a comment's attached images and videos one at a time, over the whole window. */
export function AttachmentViewer({
  images,
  list: attachments,
  at: initialIndex,
  onClose,
}: AttachmentViewerProps) {
  const t = useT()
  const [at, setAt] = useState(initialIndex)
  // This is -1 for an empty list.
  const last = attachments.length - 1
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const { key } = event
      // Other keys pass through untouched.
      if (key !== 'Escape' && key !== 'ArrowLeft' && key !== 'ArrowRight') return
      event.preventDefault()
      // Together with the capturing listener on the window, this keeps later listeners from also
      // acting on the key, for example by moving layers with an arrow.
      event.stopImmediatePropagation()
      // The position stays within the list: with three files, ArrowRight at position 2 gives
      // min(2, 3) = 2. The updater form counts from the latest position, so the listener needn't
      // be attached again after each step.
      if (key === 'Escape') onClose()
      else setAt((now) => Math.min(last, Math.max(0, now + (key === 'ArrowRight' ? 1 : -1))))
    }
    window.addEventListener('keydown', onKey, true)
    // The capture flag has to match the one used for adding, or the listener would stay.
    return () => window.removeEventListener('keydown', onKey, true)
  }, [last, onClose])
  // The list can shrink while the viewer is open. At position 2 with two files left, index 1 is
  // shown; with none left, nothing is rendered.
  const file = attachments[Math.min(at, last)]
  if (!file) return null
  return (
    <Portal theme="dark">
      <div
        className="comment-viewer"
        role="dialog"
        aria-modal
        aria-label={file.name}
        onPointerDown={(event) => {
          event.stopPropagation()
          // Only a press on the backdrop itself closes the viewer, not one on the media or the
          // buttons inside it.
          if (event.target === event.currentTarget) onClose()
        }}
      >
        <AttachmentMedia key={file.sha1} images={images} file={file} onClose={onClose} />
        {attachments.length > 1 && (
          <>
            <IconButton
              className="comment-viewer-before"
              size="large"
              icon="24.chevron.left"
              label={t('Previous')}
              disabled={at <= 0}
              onClick={() => setAt(at - 1)}
            />
            <IconButton
              className="comment-viewer-next"
              size="large"
              icon="24.chevron.right"
              label={t('Next')}
              disabled={at >= last}
              onClick={() => setAt(at + 1)}
            />
            <span className="comment-viewer-count">
              {Math.min(at, last) + 1} / {attachments.length}
            </span>
          </>
        )}
      </div>
    </Portal>
  )
}

/**
 * The viewer keys this component by the file's hash, so going to a file with other content mounts
 * it anew instead of reusing the previous video element.
 */
function AttachmentMedia({
  images,
  file,
  onClose,
}: Pick<AttachmentViewerProps, 'images' | 'onClose'> & { file: CommentAttachment }) {
  const t = useT()
  const url = useBlobUrl(images, file.sha1, file.mime)
  // The window's size is read during rendering; resizing alone doesn't trigger a new calculation
  // here.
  const size = fitIntoWindow(file, { width: innerWidth, height: innerHeight })
  return (
    <>
      <header>
        <span>{file.name}</span>
        <Button
          icon="24.download"
          variant="ghost"
          disabled={!url}
          onClick={() => {
            // The link is never added to the page. Its `download` attribute makes the click save
            // the blob under the attachment's name instead of opening it.
            if (url) Object.assign(document.createElement('a'), { href: url, download: file.name }).click()
          }}
        >
          {t('Download')}
        </Button>
        <IconButton size="large" icon="24.close" label={t('Close')} onClick={onClose} />
      </header>
      {url &&
        (isAttachmentVideo(file.mime) ? (
          <video src={url} style={size} controls autoPlay />
        ) : (
          <img src={url} alt={file.name} style={size} />
        ))}
    </>
  )
}
