/*
 * Lists the brands that only the library has, and reports which of them to remove. Nothing is
 * ticked at first, so a removal takes a deliberate choice. Closing the dialog calls only
 * `onClose`, so no update follows from it.
 */
import { useState } from 'react'
import { Button, Checkbox, Dialog, useT } from '../../../design/index.ts'

interface Props {
  /**
   * Each name is both the React key and the value that is ticked, so names must be distinct.
   */
  names: readonly string[]
  /** Called with the names of the brands to remove from the library. */
  onUpdate: (gone: readonly string[]) => void
  onClose: () => void
}

/** Asks whether to keep the library's brands that don't exist on this device. */
export function KeepOtherBrandsDialog({ names, onUpdate, onClose }: Props) {
  const t = useT()
  // Used only by "Remove selected". "Keep all" passes an empty list, even if some names are
  // ticked.
  const [chosen, setChosen] = useState<readonly string[]>([])
  return (
    <Dialog
      open
      title={t('Keep the other brands?')}
      onClose={onClose}
      footer={
        <>
          <Button variant="primary" data-autofocus onClick={() => onUpdate([])}>
            {t('Keep all')}
          </Button>
          <Button variant="destructive" disabled={!chosen.length} onClick={() => onUpdate(chosen)}>
            {t('Remove selected')}
          </Button>
        </>
      }
    >
      <div className="other-brands">
        <p>
          {t(
            'The library has brands that aren’t on this computer: somebody else added them, or they were deleted here. Designs may still use them.',
          )}
        </p>
        {names.map((name) => (
          <Checkbox
            key={name}
            label={name}
            checked={chosen.includes(name)}
            onChange={(on) => setChosen(on ? [...chosen, name] : chosen.filter((each) => each !== name))}
          />
        ))}
      </div>
    </Dialog>
  )
}
