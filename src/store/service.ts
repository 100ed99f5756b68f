import type { EventOf, RepositoryName, StoreRepositories } from '../shared/store/index.ts'
import type { ChatTexts } from './chats/service.ts'
import type { Log } from './log.ts'
import type { WorkspaceModel } from './workspace/model.ts'

/** What services keep beside each file's document, a text of each name. No server has them: they stay on this computer. */
export const BESIDE = ['comments', 'dev-resources', 'code-connect'] as const
export type BesideName = (typeof BESIDE)[number]

export interface FileTexts {
  /** Null when there is none. Anything else that keeps it from being read is an error. */
  load(fileKey: string): Promise<string | null>
  /** Writes it whole. */
  save(fileKey: string, text: string): Promise<void>
  /** Puts one that can't be read out of the way, and keeps it. */
  setAside(fileKey: string): Promise<void>
  /** The texts of those. */
  aside(fileKey: string): Promise<string[]>
}

/** What a service needs of the store that it runs in: a workspace's folder, or the storage of a browser. */
export interface ServicePlace {
  ws: Pick<WorkspaceModel, 'files' | 'getMeta'>
  log: Log
  /** A record of the service's own, one for the workspace. Null when there is none. */
  record(name: string): { load(): Promise<unknown>; save(record: unknown): Promise<void> }
  beside(name: BesideName): FileTexts
  chats: ChatTexts
}

/** One service of the store, which answers the family of calls that has its name. */
export interface Service<Name extends RepositoryName, Opened> {
  name: Name
  /** `tell` reaches every page. */
  open(place: ServicePlace, tell: (event: EventOf<Name>) => void): Opened
  calls(opened: Opened): StoreRepositories[Name]
  close?(opened: Opened): void
}
export const service = <Name extends RepositoryName, Opened>(it: Service<Name, Opened>) => it
