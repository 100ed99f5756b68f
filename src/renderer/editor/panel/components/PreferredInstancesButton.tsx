/*
 * Lets the user pick preferred components in a picker and turns each change there into a complete
 * new list of entries. The picker reports what was added and removed, updatePreferredInstances
 * merges that with the current entries, and the result goes to the caller's `onChange`. Nothing is
 * stored here, so the button's count follows the `entries` passed in.
 */
import type { InstanceSwapPreferredValue } from '../../../../shared/schema/index.ts'
import { Button, useT } from '../../../design/index.ts'
import { ensureComponentKey, isPreferredAsset } from '../../components/actions.ts'
import type { ComponentAsset } from '../../components/component-index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { ComponentPicker } from './ComponentPicker.tsx'
import { usePopoverToggle } from './popover-toggle.ts'

type Entry = InstanceSwapPreferredValue

/** Returns the list of preferred components without those in `removed`, and with those in `added` at the end. */
export function updatePreferredInstances(
  entries: readonly Entry[],
  added: readonly ComponentAsset[],
  removed: readonly ComponentAsset[],
  keyOf: (asset: ComponentAsset) => string,
): Entry[] {
  // Entries and assets are different shapes, so isPreferredAsset does the matching. Entries that
  // stay keep their order.
  const kept = entries.filter((entry) => !removed.some((asset) => isPreferredAsset(asset, entry)))
  // Compared with `kept`, not `entries`, so an asset that is both removed and added moves to the
  // end. With entries A and B, A removed and B and C added, the result is B, C.
  const fresh = added.filter((asset) => !kept.some((entry) => isPreferredAsset(asset, entry)))
  // `keyOf` runs just for the appended assets, C in that example, because the caller's version may
  // have to give the component a key.
  return [
    ...kept,
    ...fresh.map(
      (asset): Entry => ({
        type: asset.kind === 'set' ? 'STATE_GROUP' : 'COMPONENT',
        key: keyOf(asset),
      }),
    ),
  ]
}

interface Props {
  entries: readonly Entry[]
  onChange: (entries: Entry[]) => void
}

/**
 * Button for choosing the preferred components of a property. When users set the property on an instance, these
 * components are offered first.
 */
export function PreferredInstancesButton({ entries, onChange }: Props) {
  const t = useT()
  const ed = useEditor()
  const [anchor, toggle, close] = usePopoverToggle()
  return (
    <>
      <Button aria-expanded={anchor !== null} onClick={(event) => toggle(event.currentTarget)}>
        {entries.length > 0 ? t('{n} selected', { n: entries.length }) : t('Choose instances')}
      </Button>
      {anchor && (
        <ComponentPicker
          anchor={anchor}
          title={t('Preferred instances')}
          current={null}
          selection={{
            isSelected: (asset) => entries.some((entry) => isPreferredAsset(asset, entry)),
            onChange: (added, removed) =>
              onChange(
                updatePreferredInstances(entries, added, removed, (asset) => ensureComponentKey(ed, asset)),
              ),
          }}
          onClose={close}
        />
      )}
    </>
  )
}
