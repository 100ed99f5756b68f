import type { Changes } from '../doc/doc.ts'
import type { EngineStats } from '../engine.ts'

/** What an instance tells its canvas, and asks it. */
export interface CanvasView {
  documentChanged(changes: Changes): void
  pageShown(): void
  loaded(): void
  stats(): Partial<EngineStats>
}
