import type { Catalogue } from '../runtime.ts'

/** Turkish for what AI does in an open file: names, texts, links and first screens. */
export const aiActions: Catalogue = {
  'Renaming layers…': 'Katmanlar adlandırılıyor…',
  'Rewriting text…': 'Metin yeniden yazılıyor…',
  'Shortening text…': 'Metin kısaltılıyor…',
  'Translating text…': 'Metin çevriliyor…',
  'Replacing content…': 'İçerik değiştiriliyor…',
  'Adding interactions…': 'Etkileşimler ekleniyor…',
  'Making a first draft…': 'İlk taslak hazırlanıyor…',
  'Adding navigate interactions…': 'Gezinme etkileşimleri ekleniyor…',
  'Adding overlay interactions…': 'Üste açılan ekranlar ekleniyor…',
  'Adding back interactions…': 'Geri dönüşler ekleniyor…',

  'AI actions run in the desktop app.': 'Yapay zekâ işlemleri masaüstü uygulamasında çalışır.',
  'The file is read-only.': 'Dosya salt okunur.',
  'Settings › AI': 'Ayarlar › Yapay zekâ',
  'Too many layers selected: {count} / {max}. Select fewer layers to rename.':
    'Çok fazla katman seçili: {count} / {max}. Adlandırmak için daha az katman seç.',
  'No layers need renaming': 'Adlandırılacak katman yok',
  'Rename anyway': 'Yine de adlandır',
  'Select text layers, or frames with text in them.':
    'Metin katmanları veya içinde metin olan çerçeveler seç.',
  'Select a single text layer.': 'Tek bir metin katmanı seç.',
  'Select up to {n} text layers.': 'En fazla {n} metin katmanı seç.',
  'Select less text: {count} / {max} characters.': 'Daha az metin seç: {count} / {max} karakter.',
  'Select two or more top-level frames to connect.':
    'Bağlamak için sayfada duran iki veya daha çok çerçeve seç.',
  'Select up to {n} top-level frames to connect.': 'Bağlamak için sayfada duran en fazla {n} çerçeve seç.',
  'No interactions were added: these layers already have interactions.':
    'Etkileşim eklenmedi: bu katmanların zaten etkileşimleri var.',
  "Couldn't find anything to connect in these frames.": 'Bu çerçevelerde bağlanacak bir şey bulunamadı.',
  "The design couldn't be made.": 'Tasarım oluşturulamadı.',

  'Describe how to rewrite it': 'Nasıl yeniden yazılacağını anlat',
  Rewrite: 'Yeniden yaz',
  'Describe the content (optional)': 'İçeriği anlat (isteğe bağlı)',
  'Search languages': 'Dillerde ara',
  Languages: 'Diller',
  'No languages match': 'Eşleşen dil yok',
  'Replace placeholder content in the copies?': 'Kopyalardaki örnek içerik değiştirilsin mi?',
  'Added {n} interaction': '{n} etkileşim eklendi',
  'Added {n} interactions': '{n} etkileşim eklendi',
  'Keep it': 'Kalsın',

  // a first screen
  'First Draft': 'İlk taslak',
  'Describe a screen, such as “A pricing page for a bakery”':
    'Bir ekran anlat, örneğin “Bir fırın için fiyat sayfası”',
  'Make it': 'Oluştur',
  'Describe a change': 'Bir değişiklik anlat',
  'Change it': 'Değiştir',
  Website: 'Web sitesi',
  'Website wireframe': 'Web sitesi tel kafesi',
  'App wireframe': 'Uygulama tel kafesi',
  Clean: 'Sade',
  Warm: 'Sıcak',
  Crisp: 'Keskin',
  Wireframe: 'Tel kafes',
  Corners: 'Köşeler',
  'Title font': 'Başlık yazı tipi',
  'Text font': 'Metin yazı tipi',
}
