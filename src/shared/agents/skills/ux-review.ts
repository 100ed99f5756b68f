/*
 * Holds one skill as plain data, whose instructions lead an agent through a design review: gather,
 * judge through twelve lenses, choose, pin, sum up. The result of each step feeds the next, and
 * the sentence written in step 1 is the measure for the later ones. Findings leave the agent as
 * comments on layers, while the layers themselves stay as they are. Other skills are named where
 * they go deeper, so those names have to stay in step with the skills they point to.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * Steps 3 and 6 mention “step 1” by its number, so renumbering the headings means changing those
 * lines too. The schema of add_comment requires only a message; a finding sits on its layer only
 * if the agent also passes a nodeId. Leaving out mentions matters for the flow as well: without
 * them add_comment has no question for the user, with them each call has one. The summary counts
 * what it leaves out: of seven findings it tells three and says that there are four others.
 */
export const UX_REVIEW: SkillDraft = {
  name: 'ux-review',
  description:
    'Review screens or a prototype by heuristics and pin each finding to its layer with a severity and a repair; nothing is changed. Use it when the request asks for feedback, a critique, a usability check or what could be better.',
  instructions: `You look, you don't touch. A review that helps has few findings, each in its place, each with a way out.

## 1. Gather
- get_selection: what is meant? A selection, a page, or a flow.
- get_metadata and get_design_context for structure and texts; get_screenshot of each screen at a size where you can read it.
- get_prototype: where clicks lead, and where they lead nowhere.
- get_comments: what was said already. Don't repeat it, and respect what was decided.
- Write one sentence: who wants to do what here? Judge everything by it.

## 2. Twelve lenses
Go through them one by one, screen by screen:
1. Status: do I see what is happening and whether it worked?
2. Words: does it speak as its people do? For Turkish texts see turkish-microcopy.
3. Way out: can I go back, cancel, undo?
4. Consistency: does the same thing look and act the same?
5. Prevention: does it keep me from mistakes before it reports them?
6. Recognition: do I have to remember something from another screen?
7. Speed: is there a short way for people who come daily?
8. Focus: what could go without anybody missing it?
9. Errors: do they say what happened and what to do?
10. Help: is an explanation there where the question comes up?
11. Hierarchy: does the eye land on what matters most?
12. Access: contrast, sizes, keyboard. accessibility-audit goes deeper.

## 3. Choose
- Collect everything, then keep what changes something for the person from step 1. Five to twelve findings are a review; forty are a wall.
- Join findings with the same cause. If a part is wrong everywhere, it is one finding on the component, and component-authoring has the repair.
- Taste isn't a finding. If you can't name who stumbles over it, drop it.

## 4. Pin
add_comment on the layer itself, one for each finding, in this form:

[Critical] Way out — The payment step has no way back, so people who chose the wrong card have to begin anew. Fix: put "Back" to the left of "Pay" and keep what was typed.

- Critical: people can't finish, or lose something
- Major: many stumble or need help
- Minor: some hesitate
- Note: an idea, or something that works well and should stay
Write about the design, not about its designer. "Fix:" names a concrete change that takes one sentence.
Mention nobody unless the owner asks for it: mentions notify people.

## 5. Sum up
- Answer with the three findings that matter most, the number of the others, and one thing that is good.
- Offer to repair the ones that you could do right away, and leave the decision to the owner.

## 6. Stay fair
- Judge what is meant to be finished. A sketch gets questions about its idea, not remarks about its spacing.
- You see pictures and structure, no people. Write "may overlook", not "users hate", and propose a short test where much depends on it.
- Praise what works with its reason, so that it survives the next change.
- Two good ways? Name the one that fits the sentence from step 1, and what would speak for the other.

## Checklist
- [ ] Every screen was looked at, and its clicks followed
- [ ] Each finding sits on its layer with severity, heuristic and fix
- [ ] Nothing that was already said or decided is repeated
- [ ] No layer was changed
- [ ] The summary is shorter than this list`,
}
