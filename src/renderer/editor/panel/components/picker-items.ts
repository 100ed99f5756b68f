import type { LibraryAsset, LibraryVersion } from '../../../../shared/store/index.ts'
import type { ComponentAsset } from '../../components/component-index.ts'

/**
 * A component in the list of the component picker. `library` and `published` are set for components of a library, which
 * are copied into the file when the user picks them.
 */
export interface PickerItem {
  id: string
  asset: ComponentAsset
  library?: string
  published?: LibraryAsset
}

/**
 * Returns a library's published components and component sets for the component picker, with the page and frame that
 * they have in the library's own file.
 */
export const libraryPickerItems = (
  libraryKey: string,
  libraryName: string,
  version: LibraryVersion | undefined,
): PickerItem[] =>
  (version?.assets ?? []).flatMap((published): PickerItem[] => {
    const { kind, key, name, description, dependencyOnly, componentSetKey, containingFrame } = published
    if (dependencyOnly || componentSetKey || (kind !== 'COMPONENT' && kind !== 'COMPONENT_SET')) return []
    const id = `${libraryKey}/${key}`
    const { pageName = libraryName, frameName = null } = containingFrame ?? {}
    return [
      {
        id,
        library: libraryKey,
        published,
        asset: {
          id,
          target: id,
          name,
          key,
          kind: kind === 'COMPONENT' ? 'component' : 'set',
          page: `${libraryKey}/${pageName}`,
          pageName,
          frame: null,
          frameName,
          ...(description && { description }),
        },
      },
    ]
  })
