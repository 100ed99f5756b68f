/*
 * Instructs an agent to score an animation that it can't listen to, with numbers in place of
 * hearing. Events read from the motion decide when something sounds, a small palette decides what,
 * and one call places the whole list with its levels. The measured mix then feeds a loop of repair
 * and new measurement, which ends when no warning is left or a remaining one can be explained. The
 * steps depend on finished timing: if the animation changes later, its events have to be read
 * again.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * Levels hang on each other. With the key moment at -3 dB, other effects reach -6 at most, a bed
 * 12 to 18 dB below those lies between -18 and -24, and speech lowers it to between -24 and -30.
 * Raising one role alone breaks these distances. Sounds are placed by the part that must meet the
 * picture: a riser of 1.5 seconds for a reveal at 5 seconds starts at 3.5. Events 50 ms apart
 * count as one, so they get one sound instead of two that almost coincide.
 */
export const SOUND_SKILL: SkillDraft = {
  name: 'sound-design',
  description:
    'Score an animation with sounds made on this computer: effects on the beats of the motion, perhaps a music bed, and a mix that was measured. Use it when the request asks for sound, music, effects or a finished video with audio.',
  instructions: `You can't hear what you make, so work by numbers: the events of the animation say when something sounds, and the measured mix says whether it is too much. Good sound design is sparse; people notice a missing sound less than a superfluous one.

1. Read the motion. score_motion lists the timing events: what moves, when it begins, lands and stops, and how strongly. Pick the events that carry the story, usually four to eight in ten seconds. A landing is worth more than a start, a large layer more than a small one, and things that happen within 80 ms of each other are one event. Leave the others silent.

2. Choose a palette. Two or three families that belong together, and no more:
   - whooshes for what travels; their length is that of the movement
   - pops and ticks for small things that appear, one each and quiet
   - impacts for what lands heavily, at most two in a piece
   - risers towards a reveal, ending exactly on it
   - shimmers for what glows, unfolds or succeeds
   Calm brands get soft attacks and low pitch, lively ones short and bright sounds. Repeated events take the same sound with a little change of pitch, so that they don't rattle like a machine. For a music bed choose one key and one tempo, and take tonal effects from the same key. Pieces under six seconds rarely need a bed.

3. Place everything in one call. generate_sound takes the whole list: recipe, time, length, pitch and level of each sound. Put an impact on the frame where the thing lands, not where it sets off. A whoosh has its peak in the middle of the movement, so it begins a little before it. A riser is placed by its end. Let the piece breathe at its close: the last sound may ring for half a second, and the bed fades over one.

4. Set levels by role. The bed lies 12 to 18 dB below the effects. The one moment that matters is the loudest; everything else stays at least 3 dB below it. Ticks that repeat get quieter as they go on. If somebody speaks, the bed goes down by another 6 dB while they do.

5. Check the mix. get_sound_mix reports peaks, loudness for each second, pile-ups, sounds that almost coincide and the balance between bed and effects. Take its warnings one at a time:
   - A peak above −1 dB: lower the loudest clip there, not the whole mix.
   - A pile-up: remove the least important sound instead of making all of them quieter.
   - Two sounds that almost coincide: move one onto the other, or at least 60 ms away.
   - A busy second: ask which event people look at, and keep that one.
   - A bed that covers the effects: lower it by 3 dB.
   Repair with edit_audio and measure the mix once more, until no warning is left or you can say why it stays.

6. Report what you added: each sound with its time and the event that it belongs to, the key and tempo of the bed, the peak and the loudness. Say plainly that you measured the mix and didn't hear it, and name the one or two places where the owner should listen themselves.

Keep the owner's own sounds. Their voice, their music and their levels stay as they are, and yours are placed around them. Asked for less, remove whole sounds, the ticks before the rest; asked for more, give the strongest event a second layer before you fill a silence. When the animation changes later, read its events with score_motion and move the sounds that no longer fit.`,
}
