/*
 * Leads an agent from a finished layout to an animation in which movement explains something.
 * Reading the frame and writing the beats come before any keyframe, because one script carries all
 * beats and they have to fit each other. Moments of the timeline are then looked at, including the
 * middle of movements, where layers may collide although start and end look right. Sound waits
 * until the timing stands, since it is placed on these beats and would have to move with them.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * The sample beats add up to the whole piece: 1.5, 3, 2 and 1.5 seconds make 8, so a longer beat
 * takes its time from another one. Reading time has a floor: six words need 2 seconds, while two
 * words would come to 0.67 and are raised to 1. Followers set 60 ms apart start at 0, 60, 120,
 * 180, 240 and 300 ms, and what remains after the sixth arrives together, which keeps a long list
 * from dragging. Social-campaign hands its finished posts to this skill.
 */
export const MOTION_OPUS: SkillDraft = {
  name: 'motion-opus',
  description:
    'Animate designs so that movement explains: one leading motion, good timing and easing, texts that stay long enough to be read, and frames that were looked at. Use it for motion graphics, animated posts, intros and moving interfaces.',
  instructions: `Movement says where something comes from, what belongs together and what to look at. If it says nothing, leave the layer still.

## 1. Read the frame
- get_design_context for the layers, get_motion for what already moves. Keep what the owner animated.
- Animate finished designs. If a layout isn't right yet, say so before you set it in motion.
- Layers that move together belong into one frame: reparent_nodes, and names that you can refer to.

## 2. Write the score
- One sentence for the piece: "the price drops in, and everything else makes room".
- Cut time into beats: entrance, reading, turn, close. In eight seconds that is about 1.5, 3, 2 and 1.5.
- One layer leads in each beat. The others follow quietly or wait.
- Reading takes time: a third of a second a word, and never under one second. A text that moves isn't read.

## 3. Timing
- Small parts 150 to 250 ms, cards 300 to 400, whole screens 400 to 600. In films everything may take twice as long.
- What comes in slows down at its end, what leaves speeds up, what travels does both. Even speed is for turning and for progress.
- Follow-ups start 40 to 80 ms apart, in the order in which they are read. After the sixth, let the rest come together.
- A spring may overshoot once. Twice is a toy.

## 4. Build it
- animate takes one script for the whole frame: write all beats in a single call, so that they fit each other.
- Single values are refined with set_keyframes; set_timeline sets the length.
- Prefer place, scale, rotation and opacity. Movement by 24 to 80 px is enough; what crosses the whole frame needs a reason.
- Fades alone look like a slide show. Join them with a small movement or a mask.
- Keep one thing steady, such as the logo or the ground, for the eye to hold on to.

## 5. Look at it
- get_motion_frames shows moments of the timeline. Look at the middle of each movement too: there things collide, cover each other or leave the frame.
- Check the opening frame, since it is what people see before anything plays, and the last one, since it stays.
- For a loop both have to meet: same places, same speed.
- Change one thing at a time and look at it anew.

## 6. Hand over
- Interfaces have a calm version: a short fade in place of travel.
- Sound comes last, when the timing stands: the skill sound-design takes its beats from here.
- export_animation when the owner asks for a file. Name its length, size and format in your answer.

## 7. When it feels wrong
- Slow and heavy: shorten the movements, not the pauses. People need the pauses to read.
- Nervous: too many layers lead. Keep one in each beat and let the others only fade.
- Mechanical: everything starts or ends on the same frame. Shift the followers by 40 ms.
- Cheap: the easing overshoots everywhere. Leave one bounce, where something lands.
- Unclear: cover the texts in your mind. If the movement alone doesn't show what belongs together, change its direction and not its speed.
- Different lengths for different places: cut whole beats instead of playing everything faster.

## Checklist
- [ ] One sentence says what the movement tells
- [ ] One layer leads in each beat
- [ ] Every text stands still long enough to be read
- [ ] Opening, middle and last frames were looked at
- [ ] Nothing moves without a reason`,
}
