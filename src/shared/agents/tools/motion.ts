import { bool, en, ids, num, str, writeId, writeIds } from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

const LAYERS = { nodeIds: writeIds, nodeId: writeId }
const TIMELINE = str('The top-level frame that moves, or a layer in it')
const FIELD = {
  description:
    'OPACITY, TRANSLATION_XY, SCALE_XY, ROTATION, WIDTH … or {type: "INDEXED_ITEM", collection: "fills", index}',
}
const TIMING = { duration: num('Seconds'), timelineOffset: num('Seconds') }
const EXTEND = bool('false: the timeline keeps its length')

const tool = (
  name: string,
  title: string,
  description: string,
  properties: Record<string, object>,
  required: readonly string[] = [],
  write = true,
): AgentTool => ({
  name,
  title,
  description,
  write,
  inputSchema: { type: 'object', properties, ...(required.length > 0 && { required }) },
})

export const MOTION_TOOLS: readonly AgentTool[] = [
  tool(
    'get_motion',
    'Get motion',
    'A frame’s timeline: keyframes, animations and sounds.',
    { nodeId: TIMELINE, resolved: bool('Also every keyframe that plays, those of presets too') },
    [],
    false,
  ),
  tool(
    'get_motion_frames',
    'Watch motion',
    'Pictures of an animation at several times, on one sheet. Look at what you animated.',
    {
      nodeId: TIMELINE,
      times: { type: 'array', items: { type: 'number' }, description: 'Seconds' },
      count: num('Default: 6'),
      sheet: bool(),
      columns: num(),
      maxSize: num(),
      gif: bool(),
    },
    [],
    false,
  ),
  tool(
    'animate',
    'Animate',
    'Writes a whole animation as a script of tweens, in the words of GSAP timelines.',
    {
      nodeId: TIMELINE,
      tweens: {
        type: 'array',
        items: { type: 'object' },
        description:
          '[{targets: "Title" | "Card/*" | id | list, to and / or from: {x, y, rotate, scale, opacity, width, fill, blur, drawSVG …}, duration (0.5), delay, ease ("power2.out", "back.out", "bounce.out"), position ("<", ">-0.1", "+=0.3", "label+=0.2", s), label, stagger, transformOrigin, split: "chars" | "words" | "lines"}]. to alone begins at the present value, from alone ends there; duration 0 sets.',
      },
      defaults: { type: 'object', description: '{duration, delay, ease}' },
      mode: en(['replace', 'merge'], 'merge keeps the keys that the layers have'),
      timeline: { type: 'object', properties: { duration: num() } },
      offset: num('Seconds by which the script begins later'),
    },
    ['tweens'],
  ),
  tool(
    'set_keyframes',
    'Set keyframes',
    'Animates a field of layers by keyframes. TRANSLATION and ROTATION add to the layer’s own place, SCALE multiplies.',
    {
      ...LAYERS,
      field: FIELD,
      keyframes: {
        type: 'array',
        items: { type: 'object' },
        description:
          '[{timelinePosition (s), value: {type: FLOAT | VECTOR | COLOR, value}, easing: {type: "EASE_OUT"}}]',
      },
      merge: bool('Keeps the other keyframes'),
      extendTimeline: EXTEND,
    },
    ['field', 'keyframes'],
  ),
  tool('remove_keyframes', 'Remove keyframes', 'Removes keyframes by id, or whole tracks of layers.', {
    keyframeIds: ids,
    ...LAYERS,
    fields: { type: 'array', items: FIELD },
  }),
  tool(
    'set_timeline',
    'Set timeline',
    'How long a timeline lasts, and how it plays.',
    { nodeId: TIMELINE, duration: num('Seconds'), playback: en(['LOOP', 'ONCE', 'PING_PONG']), fps: num() },
    ['nodeId'],
  ),
  tool(
    'add_animation',
    'Add animation',
    'Adds a ready animation to layers: Opacity, Position, Rotation, Scale, Size, CornerRadius, Path, Text, TextStagger.',
    {
      ...LAYERS,
      style: str(),
      ...TIMING,
      props: { type: 'object' },
      visible: bool(),
      extendTimeline: EXTEND,
    },
    ['style'],
  ),
  tool(
    'edit_animation',
    'Edit animation',
    'Changes an animation that get_motion lists.',
    {
      animationId: str(),
      nodeId: str('Its layer'),
      style: str(),
      ...TIMING,
      props: { type: 'object' },
      visible: bool(),
    },
    ['animationId'],
  ),
  tool(
    'remove_animations',
    'Remove animations',
    'Removes animations from a layer.',
    { animationIds: ids, nodeId: str('Their layer') },
    ['animationIds'],
  ),
  tool(
    'apply_animation_style',
    'Apply animation style',
    'Gives layers a set of animations: fadeIn, slideIn, scaleIn, spinIn, textEnter and their Outs, or a style of the file.',
    { ...LAYERS, style: str(), timelineOffset: num('Seconds'), extendTimeline: EXTEND },
    ['style'],
  ),
  tool(
    'save_animation_style',
    'Save animation style',
    'Makes, changes, renames or deletes an animation style of the file.',
    {
      styleId: str('One to change'),
      name: str(),
      fromNodeId: str('Its animations become the style'),
      entries: { type: 'array', items: { type: 'object' }, description: '[{style: "Opacity", props}]' },
      delete: bool(),
    },
  ),
  tool(
    'detach_animation_style',
    'Detach animation style',
    'Its animations stay, each by itself.',
    { styleEntryId: str() },
    ['styleEntryId'],
  ),
  tool(
    'add_audio',
    'Add audio',
    'Puts a sound file on a timeline.',
    {
      nodeId: TIMELINE,
      path: str('In your working folder'),
      data: str('Or base64'),
      name: str(),
      offset: num('Seconds'),
    },
    ['nodeId'],
  ),
  tool(
    'score_motion',
    'Read the beats',
    'What happens when in an animation, and which sounds would fit where.',
    { nodeId: TIMELINE },
    [],
    false,
  ),
  tool(
    'generate_sound',
    'Make sound',
    'Makes sounds and lays them on a timeline, with their loudest moment at a time.',
    {
      nodeId: TIMELINE,
      sounds: {
        type: 'array',
        items: { type: 'object' },
        description:
          '[{type: "whoosh" …, at (s), volumeDb, align: "sync" | "start", name, duration, pitch, mood, seed …}]; score_motion proposes some. A music without duration lasts as long as the timeline.',
      },
    },
    ['nodeId', 'sounds'],
  ),
  tool(
    'get_sound_mix',
    'Listen to the mix',
    'How loud and how full a timeline sounds, and what to mend.',
    { nodeId: TIMELINE },
    [],
    false,
  ),
  tool(
    'edit_audio',
    'Edit audio',
    'Moves, trims, splits, mutes or removes a sound.',
    {
      nodeId: TIMELINE,
      audioId: str(),
      offset: num(),
      trimStart: num(),
      duration: num(),
      splitAt: num(),
      volume: num('0–1'),
      mute: bool(),
      remove: bool(),
    },
    ['nodeId', 'audioId'],
  ),
  tool(
    'export_animation',
    'Export animation',
    'Saves an animation as a file for the user.',
    {
      nodeId: TIMELINE,
      format: en(['MP4', 'WEBM', 'GIF', 'SVG', 'LOTTIE', 'DOTLOTTIE']),
      fps: num(),
      width: num(),
      height: num(),
      scale: num(),
      quality: en(['LOW', 'MEDIUM', 'HIGH']),
      loop: bool(),
      name: str(),
    },
    ['nodeId'],
    false,
  ),
]
