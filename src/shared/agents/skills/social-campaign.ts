/*
 * Takes an agent through a series of posts for one brand, with words written before pictures. The
 * board is read first so that the work continues existing campaigns, and the plan gives each post
 * a job before any frame exists. The campaign is then created ahead of its posts, because they are
 * made with its id, and slots are filled once a post has its template. Captions, checks and export
 * follow, so that what is handed over has already been through check_posts.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * The type size is relative to the post: 60 px on a width of 1080 shrinks to about 22 px on a
 * phone 390 wide, which is why smaller headlines are ruled out. A text over its limit is shortened
 * and not set smaller for the same reason. In a story of 1920 px height, the upper and lower sixth
 * take 320 px each and leave 1280 for text and logo. Missing prices or dates are asked for, since
 * an invented one would be published as fact.
 */
export const SOCIAL_CAMPAIGN: SkillDraft = {
  name: 'social-campaign',
  description:
    'Plan and make a series of social media posts for one brand: copy before pictures, formats from the catalogue, captions, checks and export. Use it for campaigns, launches, carousels, stories or several posts that belong together.',
  instructions: `A series is one thought in several sentences. Write them before you make the pictures.

## 1. Read the board
- get_board: the brand, its campaigns, posts that belong nowhere. Go on with what exists instead of beginning beside it.
- list_formats and list_templates {platform} show what there is. Use their ids as they come.
- The brand's colours, type, logo and tone: the skill brand-guidelines says where to find them.

## 2. Plan the series
- One goal ("people book a table for Friday"), one audience, one feeling.
- Give each post a job: announce, explain, prove, remind. Two posts with the same job are one too many.
- Write headline, text and call to action of all posts in a list. Headline up to 6 words, one message a post. For Turkish copy use turkish-microcopy.
- Decide what repeats (a colour field, a crop, the place of the headline) and what changes (picture, words).

## 3. Make the posts
- set_campaign {name, brandId}, then new_post {formatId, campaignId, templateKey} for each.
- fill_slots {nodeId, values: {headline, body, cta}, picture}. The answer says when a text is over its limit: shorten the text, not the type.
- apply_template changes a post's layout and keeps its content. Where no template fits, build within the post's frame with create_nodes.
- The same post in another format is laid out anew: move, re-crop and shorten. Scaling a square into a story leaves it small and lost.

## 4. Keep it readable
- Text and logo stay inside the safe area; the platform covers the rest with its own buttons.
- Headlines from 60 px on a width of 1080. A phone shows the post as wide as a thumb is long.
- get_screenshot of each post, and then of the row: does it look like one family, and can you still tell the posts apart?

## 5. Captions and details
- set_post {nodeId, caption, hashtags, altText}. The opening line has to work alone, since the rest is folded away.
- Three to five hashtags that people really follow. Alt text says what the picture shows, in one sentence.

## 6. Check
- check_posts until nothing is left, or until you can say why something stays.
- Asked for a review, look at every post with get_screenshot and list in your answer what is wrong, post by post.

## 7. Hand over
- export_posts {campaignId} when the owner asks for files.
- Posts that are to move: the skill motion-opus takes the finished design from here.
- Answer with the list of posts, their jobs and what the owner still has to decide.

## 8. What makes people stop
- One face, one product or one number, large. Collages disappear in a feed.
- The headline says what is in it for them; the brand's name comes after.
- A carousel asks a question on its opening card, answers it on the next ones and ends with one thing to do.
- A story has a second to be understood, and its upper and lower sixth belong to the platform.
- Dates, prices and conditions are checked against the request, digit by digit. If one is missing, ask; don't fill it in.
- Post what can be shown: no claims of "best" or "only" without a source that the owner gave you.

## Checklist
- [ ] Each post has one job and one message
- [ ] The series shares its look, and no two posts are alike
- [ ] Text and logo lie in the safe area
- [ ] Captions, hashtags and alt texts are there
- [ ] check_posts has nothing left to say`,
}
