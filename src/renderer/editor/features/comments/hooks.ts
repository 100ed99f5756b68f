import { useMemo, useSyncExternalStore } from 'react'
import type { CommentThread } from '../../../../shared/comments/records.ts'
import { layerAndAncestors } from '../../controller/geometry.ts'
import { createTopicsVersionSource, useEditor, useExternalSource } from '../../controller/hooks.ts'
import { pinPositionOf } from './anchors.ts'
import type { CommentsController } from './controller.ts'
import type { Pin } from './pins.ts'
import { commentsOf, createLayerPositionReader } from './service.ts'
import type { CommentsView } from './view.ts'

/**
 * Returns the controller of the file's comments. Throws for documents that can't have comments, because they aren't
 * stored as a file.
 */
export function useCommentsController(): CommentsController {
  const comments = commentsOf(useEditor())
  if (!comments) throw new Error('useCommentsController: this file has no comments')
  return comments
}

export const useCommentsView = (): CommentsView => {
  const { subscribe, get } = useCommentsController()
  return useSyncExternalStore(subscribe, get)
}

/** Returns the pins of all threads on the current page. A pin moves with the layer to which its thread is attached. */
export function usePins(threads: readonly CommentThread[]): Pin[] {
  const ed = useEditor()
  const { store } = ed
  const layers = useMemo(() => createLayerPositionReader(ed), [ed])
  const nodes = useMemo(() => [...new Set(threads.flatMap(({ anchor }) => anchor.nodeId ?? []))], [threads])
  const source = useMemo(() => {
    let version = 0
    const topics = createTopicsVersionSource(store, ['page', 'structure'])
    return {
      subscribe(listener: () => void) {
        const raise = () => {
          version++
          listener()
        }
        // A layer also moves with its ancestors, for example with its section, so listen to all of them.
        const follow = () => {
          const around = nodes.flatMap((id) => [...layerAndAncestors(ed, id)].map(({ guid }) => guid))
          return store.subscribeNodes([...new Set(around)], raise)
        }
        let offNodes = follow()
        const offTopics = topics.subscribe(() => {
          offNodes()
          offNodes = follow()
          raise()
        })
        return () => {
          offTopics()
          offNodes()
        }
      },
      get: () => version,
    }
  }, [ed, store, nodes])
  const version = useExternalSource(source)
  return useMemo(() => {
    void version
    return threads.flatMap((thread) => {
      const { page, x, y } = pinPositionOf(thread.anchor, layers)
      return page === store.page ? [{ thread, x, y }] : []
    })
  }, [threads, layers, store, version])
}
