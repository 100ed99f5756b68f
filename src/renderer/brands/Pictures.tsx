/*
 * Shows pictures of the brand library and lets a form add or remove them. Stored images are loaded
 * by brand and image id, while newly added ones are shown from the URL of their staged copy. In a
 * form, dropped, pasted and chosen files all go through `take`, which stages them in the shared
 * `edits` object. Removing a stored image only notes its id there, so the library itself stays
 * unchanged until the form is saved.
 */
import { useRef, useState } from 'react'
import { type Brand, type BrandImage, findLogo, type PictureRole } from '../../shared/brands/records.ts'
import { intlLocale } from '../../shared/i18n/index.ts'
import { splitGraphemes } from '../../shared/text-rules.ts'
import { Icon, IconButton, useT } from '../design/index.ts'
import './brands.css'
import { type PictureEdits, type StagedPicture, stageFiles, useImageUrl } from './brand-images.ts'
import { errorText } from './brands-repository.ts'

const ACCEPTED_TYPES = 'image/png,image/jpeg,image/webp,image/svg+xml'

interface LibraryImageProps {
  brandId: string
  imageId: string
  alt?: string
  isLogo?: boolean
}

/**
 * An image from the brand library. Its space is reserved while it is loading, so that nothing moves when it appears.
 */
export function LibraryImage({ brandId, imageId, alt = '', isLogo = false }: LibraryImageProps) {
  // The URL is falsy until the image is available. The span is rendered either way, which is what
  // holds the space.
  const url = useImageUrl(brandId, imageId)
  return (
    <span className="brands-image" data-logo={isLogo || undefined}>
      {url && <img src={url} alt={alt} draggable={false} />}
    </span>
  )
}

/** Shows a brand's logo. If there is none, shows the first letter of the brand's name. */
export function BrandLogo({ brand }: { brand: Pick<Brand, 'id' | 'name' | 'logos'> }) {
  const logo = findLogo(brand)
  if (logo) return <LibraryImage isLogo brandId={brand.id} imageId={logo.id} alt={brand.name} />
  // Splitting by graphemes keeps a letter with combining marks, or an emoji made of several code
  // points, in one piece. A name that is empty after trimming has no first segment, and the span
  // then stays empty.
  const [first] = splitGraphemes(brand.name.trim())
  return <span className="brands-initial">{first?.segment.toLocaleUpperCase(intlLocale())}</span>
}

/**
 * The list item that stored and new pictures share. Without `onRemove` it has no remove button,
 * which is how the product page shows pictures read-only.
 */
function PictureItem({
  name,
  children,
  onRemove,
}: {
  name: string
  children: React.ReactNode
  onRemove?: () => void
}) {
  const t = useT()
  return (
    <li className="brands-picture">
      {children}
      {onRemove && <IconButton icon="16.close" label={t('Remove {name}', { name })} onClick={onRemove} />}
    </li>
  )
}

export const StoredPicture = ({
  brandId,
  image,
  onRemove,
}: {
  brandId: string
  image: BrandImage
  onRemove?: () => void
}) => (
  <PictureItem name={image.name} onRemove={onRemove}>
    <LibraryImage isLogo={image.role === 'logo'} brandId={brandId} imageId={image.id} alt={image.name} />
  </PictureItem>
)

function NewPicture({ picture, onRemove }: { picture: StagedPicture; onRemove: () => void }) {
  // Set when the browser can't decode the picture. A warning icon then takes the place of the
  // image, but the item keeps its remove button, so the user can still take it out of the form.
  const [isBroken, setBroken] = useState(false)
  return (
    <PictureItem name={picture.name} onRemove={onRemove}>
      <span className="brands-image" data-logo={picture.role === 'logo' || undefined}>
        {isBroken ? (
          <Icon name="24.warning" />
        ) : (
          <img src={picture.url} alt={picture.name} draggable={false} onError={() => setBroken(true)} />
        )}
      </span>
    </PictureItem>
  )
}

interface PicturesProps {
  role: PictureRole
  label: string
  /** All stored images of the brand or product, not only those with this field's role. */
  stored: readonly BrandImage[]
  edits: PictureEdits
  /** Null for a brand that hasn't been saved yet. */
  brandId: string | null
  /** Shows an error message in the form. Null removes the last one. */
  onProblem: (problem: string | null) => void
}

/**
 * A form field for all images with one role, such as logos. Images that the user adds are saved together with the form.
 */
export function PicturesField({ role, label, stored, edits, brandId, onProblem }: PicturesProps) {
  const t = useT()
  const chooser = useRef<HTMLInputElement>(null)
  const [over, setOver] = useState(false)
  // Both lists cover the whole form, not just this field. Several fields share one `edits` object,
  // so the staged pictures are filtered by role below, and so are the stored ones.
  const { staged, removed } = edits.get()
  // Stages files for this field's role. A mixed selection is not rejected as a whole: with three
  // files of which one is refused, the other two are staged and the reason for the refusal is
  // shown. If several are refused, only the first reason appears.
  const take = async (files: readonly File[]) => {
    try {
      const found = await stageFiles(files, role)
      // Passing null when nothing was refused also clears the message of an earlier attempt.
      onProblem(found.refused[0] ?? null)
      if (found.staged.length) edits.stage(found.staged)
    } catch (error) {
      onProblem(errorText(error))
    }
  }
  // While something is dragged over the page, browsers expose only the types of the data and not
  // the files, so the check has to use `types`.
  const hasFiles = (event: React.DragEvent) => event.dataTransfer.types.includes('Files')
  return (
    <div className="brands-field">
      <span className="brands-label">{label}</span>
      <ul className="brands-pictures">
        {brandId !== null &&
          stored
            .filter((image) => image.role === role && !removed.includes(image.id))
            .map((image) => (
              <StoredPicture
                key={image.id}
                brandId={brandId}
                image={image}
                onRemove={() => edits.removeStored(image.id)}
              />
            ))}
        {staged
          .filter((picture) => picture.role === role)
          .map((picture) => (
            <NewPicture key={picture.key} picture={picture} onRemove={() => edits.unstage(picture.key)} />
          ))}
        <li>
          <button
            type="button"
            className="brands-drop"
            aria-label={t('Add {what}', { what: label.toLocaleLowerCase(intlLocale()) })}
            data-over={over || undefined}
            onClick={() => chooser.current?.click()}
            onDragOver={(event) => {
              if (!hasFiles(event)) return
              // An element accepts drops only if the default action of dragover is prevented.
              // Drags without files return earlier and keep the browser's normal behaviour.
              event.preventDefault()
              event.stopPropagation()
              setOver(true)
            }}
            onDragLeave={() => setOver(false)}
            onDrop={(event) => {
              // Without this the browser may open the dropped file in place of the app. Stopping
              // the event also keeps drop handlers further up from receiving the same files.
              event.preventDefault()
              event.stopPropagation()
              setOver(false)
              // The files are copied into an array during the event, because the browser empties
              // `dataTransfer` once the handler has returned, while staging continues after that.
              void take([...event.dataTransfer.files])
            }}
            onPaste={(event) => {
              const files = [...event.clipboardData.files]
              // A paste without files, such as plain text, is left alone.
              if (!files.length) return
              event.preventDefault()
              void take(files)
            }}
          >
            <Icon name="24.image" />
            <span>{t('Drop, paste or choose pictures')}</span>
          </button>
          <input
            ref={chooser}
            type="file"
            accept={ACCEPTED_TYPES}
            multiple
            hidden
            onChange={(event) => {
              const files = [...(event.target.files ?? [])]
              // Resetting the value lets the user choose the same file twice in a row, which would
              // otherwise fire no change event. The files must be copied first, because the reset
              // also empties the input's file list.
              event.target.value = ''
              void take(files)
            }}
          />
        </li>
      </ul>
    </div>
  )
}
