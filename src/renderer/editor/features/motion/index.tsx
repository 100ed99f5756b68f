/*
 * Registers everything the editor needs for animations: the timeline panel, the sections of the
 * Design tab, the commands and the tools. The panel parts and commands are plain references that
 * are ready at once, whereas event handling only starts when `attach` is called and ends when the
 * function it returns is called.
 */
import type { Feature } from '../../registry.ts'
import { attachAudioDrop } from './audio-drop.ts'
import { motionCommands } from './commands.ts'
import { AnimationsSection } from './panel/AnimationsSection.tsx'
import { AudioSection } from './panel/AudioSection.tsx'
import { EasingPageOrSections } from './panel/EasingPageOrSections.tsx'
import { PathTrimSection } from './panel/PathTrimSection.tsx'
import { TextStaggerSection } from './panel/TextStaggerSection.tsx'
import { TransformSection } from './panel/TransformSection.tsx'
import { attachPlayShortcut } from './play-shortcut.ts'
import { TimelinePanel } from './timeline/TimelinePanel.tsx'
import { attachTimelineEditHandlers } from './timeline-selection.ts'

/** Animations: the timeline at the bottom of the editor, and the sections for animations in the Design tab. */
export const feature: Feature = {
  places: { 'over.motion': TimelinePanel },
  panel: {
    easing: EasingPageOrSections,
    'motion.animations': AnimationsSection,
    'motion.text-stagger': TextStaggerSection,
    'motion.transform': TransformSection,
    'motion.path-trim': PathTrimSection,
    'motion.audio': AudioSection,
  },
  commands: motionCommands,
  // Imported on first use, so the tools' code isn't loaded together with the feature.
  tools: async () => (await import('./tools/index.ts')).tools,
  attach(ed, parts) {
    const { area } = parts
    const offs = [attachAudioDrop(ed, area), attachPlayShortcut(ed, area), attachTimelineEditHandlers(ed)]
    // Each attach function returned its own way to detach, so leaving one out of `offs` would keep
    // its handlers active after the feature is detached.
    return () => {
      for (const off of offs) off()
    }
  },
}
