import type { LibraryAsset, LibraryVersion } from '../../../../shared/store/index.ts'
import type { ComponentAsset } from '../../components/component-index.ts'

/** A component in the picker's list; one of a library comes into the file when it is picked. */
export interface Offered {
  id: string
  asset: ComponentAsset
  library?: string
  published?: LibraryAsset
}

/** A library's components and sets, on the pages and in the frames of its own file. */
export const offeredBy = (
  library: string,
  libraryName: string,
  version: LibraryVersion | undefined,
): Offered[] =>
  (version?.assets ?? []).flatMap((published): Offered[] => {
    const { kind, key, name, description, dependencyOnly, componentSetKey, containingFrame } = published
    if (dependencyOnly || componentSetKey || (kind !== 'COMPONENT' && kind !== 'COMPONENT_SET')) return []
    const id = `${library}/${key}`
    const { pageName = libraryName, frameName = null } = containingFrame ?? {}
    return [
      {
        id,
        library,
        published,
        asset: {
          id,
          target: id,
          name,
          key,
          kind: kind === 'COMPONENT' ? 'component' : 'set',
          page: `${library}/${pageName}`,
          pageName,
          frame: null,
          frameName,
          ...(description && { description }),
        },
      },
    ]
  })
