/*
 * Lets the user replace or remove an icon. A chosen file is cropped and scaled in the browser,
 * shown at two sizes, and reaches `onSave` only when the form is confirmed. Until then the new
 * image lives in local state, which drives both the preview and whether saving is possible.
 * Removal doesn't go through the form's confirm button: it calls `onRemove` directly and closes
 * the dialog if that succeeds.
 */
import { useState } from 'react'
import { detectImageType } from '../../../../shared/media/detect-file-type.ts'
import { bytesToDataUrl, ICON_ACCEPT, ICON_MAX_BYTES, ICON_SIZE } from '../../../../shared/store/icons.ts'
import { pickFiles } from '../../../boot/pick-files.ts'
import { Button, useT } from '../../../design/index.ts'
import { TeamIcon } from '../TeamIcon.tsx'
import { FormDialog } from './FormDialog.tsx'

/** Returns the centred square of an image as a small PNG. Throws an error if the browser can't decode the image. */
async function cropToIcon(file: File): Promise<Uint8Array> {
  const image = await createImageBitmap(file)
  try {
    const side = Math.min(image.width, image.height)
    // An image without width or height has nothing to crop, so it is reported like one that can't
    // be decoded.
    if (side === 0) throw new Error('empty image')
    const canvas = new OffscreenCanvas(ICON_SIZE, ICON_SIZE)
    const context = canvas.getContext('2d')
    if (!context) throw new Error('no canvas')
    context.imageSmoothingQuality = 'high'
    // Half of the surplus is cut from each side. For an 800 × 600 image, `side` is 600, `left` is
    // 100 and `top` is 0.
    const [left, top] = [(image.width - side) / 2, (image.height - side) / 2]
    context.drawImage(image, left, top, side, side, 0, 0, ICON_SIZE, ICON_SIZE)
    return new Uint8Array(await (await canvas.convertToBlob({ type: 'image/png' })).arrayBuffer())
  } finally {
    // Frees the bitmap's memory at once, also when a step above throws.
    image.close()
  }
}

interface IconDialogProps {
  title?: string
  name: string
  iconUrl: string | null
  onSave: (bytes: Uint8Array) => Promise<boolean>
  onRemove?: () => Promise<boolean>
  onClose: () => void
}

export function IconDialog({ title, name, iconUrl, onSave, onRemove, onClose }: IconDialogProps) {
  const t = useT()
  // The bytes to save and the preview's data URL are set together, so the preview shows exactly
  // what would be saved.
  const [picked, setPicked] = useState<{ bytes: Uint8Array; src: string } | null>(null)
  const [isUnreadable, setUnreadable] = useState(false)
  const [isRemoving, setRemoving] = useState(false)
  const pick = async () => {
    const [file] = await pickFiles(ICON_ACCEPT, false)
    if (!file) return
    setUnreadable(false)
    try {
      // refuse images that can't be decoded here, because they would be a broken icon for everyone
      const bytes = await cropToIcon(file)
      const mime = detectImageType(bytes)
      // The limit applies to the scaled PNG, not to the chosen file, so a large photo can still
      // pass.
      if (!mime || bytes.length > ICON_MAX_BYTES) throw new Error('no icon')
      setPicked({ bytes, src: bytesToDataUrl(bytes, mime) })
    } catch {
      setUnreadable(true)
    }
  }
  const remove = async () => {
    setRemoving(true)
    // Without `onRemove` this is undefined, which counts as not removed and leaves the dialog
    // open.
    if (await onRemove?.()) onClose()
    setRemoving(false)
  }
  const icon = { name, iconUrl: picked ? picked.src : iconUrl }
  return (
    <FormDialog
      title={title ?? t('Change icon')}
      size="medium"
      confirm={t('Save')}
      ok={picked !== null && !isRemoving}
      onConfirm={() => picked !== null && onSave(picked.bytes)}
      onClose={onClose}
      more={
        onRemove && iconUrl && !picked ? (
          <Button
            size="large"
            className="org-footer-start"
            loading={isRemoving}
            onClick={() => void remove()}
          >
            {t('Remove icon')}
          </Button>
        ) : undefined
      }
    >
      <div className="org-icon-preview">
        <TeamIcon {...icon} size={64} />
        <TeamIcon {...icon} size={16} />
        <Button size="large" disabled={isRemoving} onClick={() => void pick()}>
          {t('Upload image…')}
        </Button>
      </div>
      <p className="org-note">
        {t(
          'A PNG, JPEG, WebP or GIF image, cropped to a square. One at least 500 × 500 pixels looks sharpest.',
        )}
      </p>
      {isUnreadable && (
        <p role="alert" className="org-error">
          {t('Couldn’t read that image. Use a PNG, JPEG, WebP or GIF file.')}
        </p>
      )}
    </FormDialog>
  )
}
