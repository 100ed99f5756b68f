/*
 * Defines the tools for timelines: reading and watching motion, writing keyframes, animations and
 * styles, adding and mixing sound, and exporting the result. The reading tools supply what the
 * editing tools need, for instance edit_animation takes an id that get_motion lists, and
 * score_motion proposes sounds for generate_sound. The constants at the top hold arguments that
 * several tools share, so that they are worded alike everywhere. Nothing is run here; the entries
 * only declare how each tool is called and treated.
 */
import {
  booleanSchema,
  enumSchema,
  ids,
  numberSchema,
  stringSchema,
  writeId,
  writeIds,
} from '../schema/index.ts'
import type { AgentTool } from './tool.ts'

/**
 * Spread into the tools that can work on several layers at once: set_keyframes, remove_keyframes,
 * add_animation and apply_animation_style. None of them lists either name as required, because a
 * call may give one layer or many. A tool that makes one of the two compulsory would shut out the
 * other form.
 */
const LAYERS = { nodeIds: writeIds, nodeId: writeId }
/**
 * Here `nodeId` stands for a whole timeline, and any layer inside the frame will do to name it.
 * Elsewhere in the list the same argument name means the layer that owns an animation, so check
 * which schema a tool uses before copying an entry. Tools that change or export one given
 * timeline, such as set_timeline, add_audio and export_animation, require it; get_motion, animate
 * and score_motion can go without.
 */
const TIMELINE = stringSchema('The top-level frame that moves, or a layer in it')
/**
 * Has no `type` on purpose of its two forms: a field is either a plain string such as "OPACITY" or
 * an object such as {type: "INDEXED_ITEM", collection: "fills", index: 0}, and a JSON schema
 * without a type accepts both. Adding `type: 'string'` would rule out the second form.
 * set_keyframes takes one such field and requires it, while remove_keyframes takes a list of them
 * to clear whole tracks.
 */
const FIELD = {
  description:
    'OPACITY, TRANSLATION_XY, SCALE_XY, ROTATION, WIDTH … or {type: "INDEXED_ITEM", collection: "fills", index}',
}
/**
 * Both values are in seconds, so half a second is 0.5 and not 500. They are shared by
 * add_animation and edit_animation, and optional in both. apply_animation_style declares only its
 * own timelineOffset and has no duration argument, so it doesn't spread this object.
 */
const TIMING = { duration: numberSchema('Seconds'), timelineOffset: numberSchema('Seconds') }
/**
 * Matters when something new would reach past the end: with false, a keyframe at 3 s leaves a
 * timeline of 2 s at 2 s. The description names only the false case, so an agent has to pass it
 * explicitly to keep the length.
 */
const EXTEND = booleanSchema('false: the timeline keeps its length')

/**
 * The flags are set tool by tool and don't follow from each other. There are two groups, "motion"
 * and "sound", which can be denied separately. get_motion, get_motion_frames and get_sound_mix
 * have no group and so stay available, whereas score_motion belongs to "sound" and goes with it
 * although it only reads. get_motion_frames and export_animation have `write: false` but no
 * `onlyReads`. save_animation_style and edit_audio carry `destroys` because one of their options
 * deletes or removes, even if a given call only renames or moves something.
 */
export const MOTION_TOOLS: readonly AgentTool[] = [
  {
    name: 'get_motion',
    title: 'Get motion',
    description: 'A frame’s timeline: keyframes, animations and sounds.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeId: TIMELINE,
        resolved: booleanSchema('Also every keyframe that plays, those of presets too'),
      },
    },
    write: false,
    onlyReads: true,
  },
  {
    name: 'get_motion_frames',
    title: 'Watch motion',
    description: 'Pictures of an animation at several times, on one sheet. Look at what you animated.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeId: TIMELINE,
        times: { type: 'array', items: { type: 'number' }, description: 'Seconds' },
        count: numberSchema('Default: 6'),
        sheet: booleanSchema(),
        columns: numberSchema(),
        maxSize: numberSchema(),
        gif: booleanSchema(),
      },
    },
    write: false,
  },
  {
    name: 'animate',
    title: 'Animate',
    description: 'Writes a whole animation as a script of tweens, in the words of GSAP timelines.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeId: TIMELINE,
        tweens: {
          type: 'array',
          items: { type: 'object' },
          description:
            '[{targets: "Title" | "Card/*" | id | list, to and / or from: {x, y, rotate, scale, opacity, width, fill, blur, drawSVG …}, duration (0.5), delay, ease ("power2.out", "back.out", "bounce.out"), position ("<", ">-0.1", "+=0.3", "label+=0.2", s), label, stagger, transformOrigin, split: "chars" | "words" | "lines"}]. to alone begins at the present value, from alone ends there; duration 0 sets.',
        },
        defaults: { type: 'object', description: '{duration, delay, ease}' },
        mode: enumSchema(['replace', 'merge'], 'merge keeps the keys that the layers have'),
        timeline: { type: 'object', properties: { duration: numberSchema() } },
        offset: numberSchema('Seconds by which the script begins later'),
      },
      required: ['tweens'],
    },
    write: true,
    group: 'motion',
  },
  {
    name: 'set_keyframes',
    title: 'Set keyframes',
    description:
      'Animates a field of layers by keyframes. TRANSLATION and ROTATION add to the layer’s own place, SCALE multiplies.',
    inputSchema: {
      type: 'object',
      properties: {
        ...LAYERS,
        field: FIELD,
        keyframes: {
          type: 'array',
          items: { type: 'object' },
          description:
            '[{timelinePosition (s), value: {type: FLOAT | VECTOR | COLOR, value}, easing: {type: "EASE_OUT"}}]',
        },
        merge: booleanSchema('Keeps the other keyframes'),
        extendTimeline: EXTEND,
      },
      required: ['field', 'keyframes'],
    },
    write: true,
    group: 'motion',
  },
  {
    name: 'remove_keyframes',
    title: 'Remove keyframes',
    description: 'Removes keyframes by id, or whole tracks of layers.',
    inputSchema: {
      type: 'object',
      properties: {
        keyframeIds: ids,
        ...LAYERS,
        fields: { type: 'array', items: FIELD },
      },
    },
    write: true,
    destroys: true,
    group: 'motion',
  },
  {
    name: 'set_timeline',
    title: 'Set timeline',
    description: 'How long a timeline lasts, and how it plays.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeId: TIMELINE,
        duration: numberSchema('Seconds'),
        playback: enumSchema(['LOOP', 'ONCE', 'PING_PONG']),
        fps: numberSchema(),
      },
      required: ['nodeId'],
    },
    write: true,
    group: 'motion',
  },
  {
    name: 'add_animation',
    title: 'Add animation',
    description:
      'Adds a ready animation to layers: Opacity, Position, Rotation, Scale, Size, CornerRadius, Path, Text, TextStagger.',
    inputSchema: {
      type: 'object',
      properties: {
        ...LAYERS,
        style: stringSchema(),
        ...TIMING,
        props: { type: 'object' },
        visible: booleanSchema(),
        extendTimeline: EXTEND,
      },
      required: ['style'],
    },
    write: true,
    group: 'motion',
  },
  {
    name: 'edit_animation',
    title: 'Edit animation',
    description: 'Changes an animation that get_motion lists.',
    inputSchema: {
      type: 'object',
      properties: {
        animationId: stringSchema(),
        nodeId: stringSchema('Its layer'),
        style: stringSchema(),
        ...TIMING,
        props: { type: 'object' },
        visible: booleanSchema(),
      },
      required: ['animationId'],
    },
    write: true,
    group: 'motion',
  },
  {
    name: 'remove_animations',
    title: 'Remove animations',
    description: 'Removes animations from a layer.',
    inputSchema: {
      type: 'object',
      properties: { animationIds: ids, nodeId: stringSchema('Their layer') },
      required: ['animationIds'],
    },
    write: true,
    destroys: true,
    group: 'motion',
  },
  {
    name: 'apply_animation_style',
    title: 'Apply animation style',
    description:
      'Gives layers a set of animations: fadeIn, slideIn, scaleIn, spinIn, textEnter and their Outs, or a style of the file.',
    inputSchema: {
      type: 'object',
      properties: {
        ...LAYERS,
        style: stringSchema(),
        timelineOffset: numberSchema('Seconds'),
        extendTimeline: EXTEND,
      },
      required: ['style'],
    },
    write: true,
    group: 'motion',
  },
  {
    name: 'save_animation_style',
    title: 'Save animation style',
    description: 'Makes, changes, renames or deletes an animation style of the file.',
    inputSchema: {
      type: 'object',
      properties: {
        styleId: stringSchema('One to change'),
        name: stringSchema(),
        fromNodeId: stringSchema('Its animations become the style'),
        entries: { type: 'array', items: { type: 'object' }, description: '[{style: "Opacity", props}]' },
        delete: booleanSchema(),
      },
    },
    write: true,
    destroys: true,
    group: 'motion',
  },
  {
    name: 'detach_animation_style',
    title: 'Detach animation style',
    description: 'Its animations stay, each by itself.',
    inputSchema: { type: 'object', properties: { styleEntryId: stringSchema() }, required: ['styleEntryId'] },
    write: true,
    group: 'motion',
  },
  {
    name: 'add_audio',
    title: 'Add audio',
    description: 'Puts a sound file on a timeline.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeId: TIMELINE,
        path: stringSchema('In your working folder'),
        data: stringSchema('Or base64'),
        name: stringSchema(),
        offset: numberSchema('Seconds'),
      },
      required: ['nodeId'],
    },
    write: true,
    file: { type: 'audio' },
    group: 'sound',
  },
  {
    name: 'score_motion',
    title: 'Read the beats',
    description: 'What happens when in an animation, and which sounds would fit where.',
    inputSchema: { type: 'object', properties: { nodeId: TIMELINE } },
    write: false,
    onlyReads: true,
    group: 'sound',
  },
  {
    name: 'generate_sound',
    title: 'Make sound',
    description: 'Makes sounds and lays them on a timeline, with their loudest moment at a time.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeId: TIMELINE,
        sounds: {
          type: 'array',
          items: { type: 'object' },
          description:
            '[{type: "whoosh" …, at (s), volumeDb, align: "sync" | "start", name, duration, pitch, mood, seed …}]; score_motion proposes some. A music without duration lasts as long as the timeline.',
        },
      },
      required: ['nodeId', 'sounds'],
    },
    write: true,
    group: 'sound',
  },
  {
    name: 'get_sound_mix',
    title: 'Listen to the mix',
    description: 'How loud and how full a timeline sounds, and what to mend.',
    inputSchema: { type: 'object', properties: { nodeId: TIMELINE } },
    write: false,
    onlyReads: true,
  },
  {
    name: 'edit_audio',
    title: 'Edit audio',
    description: 'Moves, trims, splits, mutes or removes a sound.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeId: TIMELINE,
        audioId: stringSchema(),
        offset: numberSchema(),
        trimStart: numberSchema(),
        duration: numberSchema(),
        splitAt: numberSchema(),
        volume: numberSchema('0–1'),
        mute: booleanSchema(),
        remove: booleanSchema(),
      },
      required: ['nodeId', 'audioId'],
    },
    write: true,
    destroys: true,
    group: 'sound',
  },
  {
    name: 'export_animation',
    title: 'Export animation',
    description: 'Saves an animation as a file for the user.',
    inputSchema: {
      type: 'object',
      properties: {
        nodeId: TIMELINE,
        format: enumSchema(['MP4', 'WEBM', 'GIF', 'SVG', 'LOTTIE', 'DOTLOTTIE']),
        fps: numberSchema(),
        width: numberSchema(),
        height: numberSchema(),
        scale: numberSchema(),
        quality: enumSchema(['LOW', 'MEDIUM', 'HIGH']),
        loop: booleanSchema(),
        name: stringSchema(),
      },
      required: ['nodeId'],
    },
    write: false,
    takesLong: true,
    group: 'motion',
  },
]
