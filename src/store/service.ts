import type { EventOf, RepositoryName, StoreRepositories } from '../shared/store/index.ts'
import type { ChatTexts } from './chats/service.ts'
import type { Log } from './log.ts'
import type { WorkspaceModel } from './workspace/model.ts'

/**
 * Names of the texts that services keep next to each file's document. They are stored only on this device, never on a
 * server.
 */
export const TEXTS_BESIDE_DOCUMENTS = ['comments', 'dev-resources', 'code-connect'] as const
export type DocumentTextName = (typeof TEXTS_BESIDE_DOCUMENTS)[number]

/** Stores one text for each file, such as the file's comments. */
export interface FileTexts {
  /** Returns a file's text, or null if it has none. Throws if the text exists but can't be read. */
  load(fileKey: string): Promise<string | null>
  /** Replaces a file's text. */
  save(fileKey: string, text: string): Promise<void>
  /** Renames a damaged text instead of deleting it, so that a new one can be saved. */
  setAside(fileKey: string): Promise<void>
  /** Returns a file's damaged texts that were set aside. */
  aside(fileKey: string): Promise<string[]>
}

/**
 * The parts of the store that a service may use. They are the same for a workspace folder and for a browser's storage.
 */
export interface ServiceStorage {
  ws: Pick<WorkspaceModel, 'files' | 'getMeta'>
  log: Log
  /**
   * Gives access to a record that the service keeps once for the whole workspace. `load` returns null if it was never
   * saved.
   */
  recordStorage(name: string): { load(): Promise<unknown>; save(record: unknown): Promise<void> }
  fileTextStorage(name: DocumentTextName): FileTexts
  chats: ChatTexts
}

/**
 * A service of the store. It handles the calls that pages make to the interface of the same name, see `families.ts`.
 */
export interface Service<Name extends RepositoryName, Opened> {
  name: Name
  /** Starts the service. `tell` sends an event to every page. */
  open(place: ServiceStorage, tell: (event: EventOf<Name>) => void): Opened
  calls(opened: Opened): StoreRepositories[Name]
  close?(opened: Opened): void
}
export const defineService = <Name extends RepositoryName, Opened>(it: Service<Name, Opened>) => it
