/*
 * Holds one skill as plain data: a name, a description that says when to use it, and a long
 * Markdown text with instructions for Turkish interface texts. Nothing here runs. The text leads
 * an agent from the form of address to a checklist that sums up the main rules, so a changed rule
 * may need its checklist line changed too. It names tools such as update_nodes and add_comment,
 * some with their arguments, and these have to match the real tools, or the agent tries calls that
 * don't work.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * The ux-review skill refers to this name in its second lens, so a new name has to be set there
 * too. Braces such as {ad} stay literal, because a template literal only fills in a dollar sign
 * followed by a brace. Capitals are typed by hand because case mapping without a Turkish locale
 * turns “giriş” into “GIRIŞ”, with a dotless I. A suffix can't follow a variable since the vowels
 * before it decide its form: Ayşe'ye, but Murat'a. A 14-character English label that grows by 30 %
 * has about 18, still within the 20 for buttons.
 */
export const TURKISH_MICROCOPY: SkillDraft = {
  name: 'turkish-microcopy',
  description:
    'Write Turkish interface texts that read as written in Turkish, not translated: one form of address, sentence case, right suffixes, dates and numbers. Use it for buttons, errors, forms, notices and bilingual screens in Turkish.',
  instructions: `Turkish puts the verb at the end and says much in one word. Start from what the person does, not from the English sentence.

## 1. Address
- Choose "siz" or "sen" once for a whole flow. Banks, health and offices: siz. Games and young brands: sen, if the brand speaks that way elsewhere.
- Buttons are short imperatives without a pronoun: "Kaydet", "Gönder", "Devam et". The polite "Kaydedin" belongs into sentences, not on buttons.
- Drop "lütfen" unless you ask for a favour.

## 2. Letters and case
- Sentence case: "Hesap ayarları", not "Hesap Ayarları".
- i becomes İ and ı becomes I. Type capitals yourself instead of using a text case: "GİRİŞ", never "GIRIŞ".
- Check that the font has ğ, ş, ı and İ in every weight.

## 3. Suffixes
- Names take an apostrophe, common words don't: "Ayşe'nin dosyası", "dosyanın adı".
- A suffix follows the sound of the word before it, so it can't follow a variable. Not "{ad}'ye gönder", but "Alıcı: {ad}" or "{ad} adlı kişiye gönder".
- After a number the noun stays singular: "3 dosya seçildi".

## 4. Numbers, dates, money
- 1.234,56 with a point for thousands and a comma for decimals. The percent sign stands in front: %20.
- 5 Mart 2026 Perşembe, short 05.03.2026; time 14.30 or 14:30, the same everywhere.
- ₺1.250 or 1.250 TL: choose one.

## 5. Patterns
- Error: what happened, then what helps. "Bağlantı kurulamadı. İnterneti kontrol edip yeniden deneyin." No "Hata oluştu" alone, no blame.
- Empty: what will be here and how to begin. "Henüz proje yok. İlk projenizi oluşturun."
- Question before deleting: name the thing and the result. "“Afiş” silinsin mi? Bu işlem geri alınamaz." Buttons repeat the verb: "Sil", "Vazgeç".
- Progress: "Yükleniyor…". Done: "Kaydedildi".
- Label of a field: a noun ("E-posta"). Hint: an example ("ornek@site.com").
- Permission: the reason before the request.

## 6. Length
- Turkish runs 10 to 30 % longer than English in labels. Buttons up to 20 characters, tabs 12, titles 40, notices 90.
- Shorten by dropping what the screen already shows: on the page "Faturalar" the button says "Yeni", not "Yeni fatura oluştur".
- Set texts with update_nodes {updates: [{nodeId, characters}]} and let frames hug them.

## 7. Two languages
- Keep copy in text variables with a mode for each language: bind_variable {nodeIds, field: "characters", variableId}, then set_variable_mode to look at both.
- A word that you aren't sure of is a question for the owner: pin it to its layer with add_comment.

## 8. Translated, or written?
Signs that a text came from English, and what helps:
- "Senin dosyaların", "sizin hesabınız": drop the pronoun, the suffix says it.
- "Bir hata oluştu" at each occasion: name what failed.
- "Tıklayın" in every sentence: say what people get, not what their finger does.
- "Başarıyla kaydedildi": "Kaydedildi" is enough.
- Long chains such as "hesap ayarları sayfası erişim izinleri": turn them into a short sentence with a verb.
- Questions that end in "emin misiniz?": ask about the thing itself, "Dosya silinsin mi?".

## Checklist
- [ ] One form of address from the opening to the end
- [ ] Sentence case, and İ and ı are right
- [ ] No suffix hangs on a variable
- [ ] Numbers, dates and money follow one form
- [ ] Every text fits its place
- [ ] Read aloud, it sounds like somebody from here`,
}
