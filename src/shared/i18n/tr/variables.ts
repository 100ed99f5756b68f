import type { Catalogue } from '../runtime.ts'

/** Turkish for the variables window and for design-token files. */
export const variables: Catalogue = {
  Collections: 'Koleksiyonlar',
  Groups: 'Gruplar',
  'No variables yet': 'Henüz değişken yok',
  'A collection holds variables such as colors and spacings, with a value for each mode.':
    'Bir koleksiyon, renk ve boşluk gibi değişkenleri her mod için bir değerle tutar.',
  'Create a variable, or drop design token files here':
    'Bir değişken oluştur veya tasarım belirteci dosyalarını buraya bırak',
  'Create variable': 'Değişken oluştur',
  '{n} variable': '{n} değişken',
  '{n} variables': '{n} değişken',

  // kinds
  Number: 'Sayı',
  String: 'Metin dizisi',
  Duration: 'Süre',
  Easing: 'Yumuşatma',
  Hold: 'Beklet',
  'Ease in': 'Yavaş başla',
  'Ease out': 'Yavaş bitir',
  'Ease in and out': 'Yavaş başla ve bitir',
  'Ease in back': 'Geri çekilerek başla',
  'Ease out back': 'Aşarak bitir',
  'Ease in and out back': 'Geri çekilerek başla, aşarak bitir',
  Gentle: 'Nazik',
  Quick: 'Hızlı',
  Bouncy: 'Zıplayan',
  Slow: 'Yavaş',
  'Custom bezier': 'Özel bezier',
  'Custom spring': 'Özel yay',
  Bounce: 'Zıplama',
  Curve: 'Eğri',
  true: 'doğru',
  false: 'yanlış',

  // collections
  'Create collection': 'Koleksiyon oluştur',
  'Rename collection': 'Koleksiyonu yeniden adlandır',
  'Duplicate collection': 'Koleksiyonu çoğalt',
  'Extend collection': 'Koleksiyonu genişlet',
  'Reorder collections': 'Koleksiyonları sırala',
  'Move {name} up': '{name} öğesini yukarı taşı',
  'Move {name} down': '{name} öğesini aşağı taşı',
  'Sort A to Z': 'A’dan Z’ye sırala',
  'Delete collection': 'Koleksiyonu sil',
  "Can't extend further": 'Daha fazla genişletilemez',

  // modes
  'New mode': 'Yeni mod',
  'Options for {name}': '{name} seçenekleri',
  'Rename mode': 'Modu yeniden adlandır',
  'Duplicate mode': 'Modu çoğalt',
  'Set as default': 'Varsayılan yap',
  'Move column left': 'Sütunu sola taşı',
  'Move column right': 'Sütunu sağa taşı',
  'Delete mode': 'Modu sil',
  '{n} mode': '{n} mod',
  '{n} modes': '{n} mod',

  // variables and their groups
  'Rename variable': 'Değişkeni yeniden adlandır',
  'Create alias': 'Takma ad oluştur',
  'Clear alias': 'Takma adı kaldır',
  'Reset change': 'Değişikliği sıfırla',
  'Reset changes': 'Değişiklikleri sıfırla',
  'New group with selection': 'Seçimle yeni grup',
  'Rename group': 'Grubu yeniden adlandır',
  'Move to top': 'En üste taşı',
  'Move to bottom': 'En alta taşı',
  'Duplicate variables': 'Değişkenleri çoğalt',
  'Delete variable': 'Değişkeni sil',
  'Delete {n} variables': '{n} değişkeni sil',
  'Edit variables': 'Değişkenleri düzenle',
  'Edit {n} variable': '{n} değişkeni düzenle',
  'Edit {n} variables': '{n} değişkeni düzenle',
  Scoping: 'Kapsam',
  'Scoping is available for variables of one type':
    'Kapsam yalnızca aynı türden değişkenler için ayarlanabilir',
  'Show in all supported properties': 'Desteklenen tüm özelliklerde göster',
  'Code syntax': 'Kod söz dizimi',
  Publishing: 'Yayımlama',
  'Hide from publishing': 'Yayımlarken gizle',

  // files
  'Import mode': 'Mod içe aktar',
  'Import modes': 'Modları içe aktar',
  'Export mode': 'Modu dışa aktar',
  'Export modes': 'Modları dışa aktar',
  "Couldn't import “{name}”: it isn't a design tokens JSON file":
    '“{name}” içe aktarılamadı: bir tasarım belirteci JSON dosyası değil',
  'Imported {updated} of {n} variable': '{n} değişkenden {updated} tanesi içe aktarıldı',
  'Imported {updated} of {n} variables': '{n} değişkenden {updated} tanesi içe aktarıldı',
  'Imported {variables} in {modes}': '{modes} için {variables} içe aktarıldı',
  'The value of {n} token isn’t understood and was left out: {names}':
    '{n} belirtecin değeri anlaşılamadı ve dışarıda bırakıldı: {names}',
  'The values of {n} tokens aren’t understood and were left out: {names}':
    '{n} belirtecin değeri anlaşılamadı ve dışarıda bırakıldı: {names}',
  '{n} token was left out, since not all files have it with the same type or no variable can have its name: {names}':
    '{n} belirteç dışarıda bırakıldı: tüm dosyalarda aynı türle bulunmuyor ya da adı bir değişkene verilemiyor: {names}',
  '{n} tokens were left out, since not all files have them with the same type or no variable can have their names: {names}':
    '{n} belirteç dışarıda bırakıldı: tüm dosyalarda aynı türle bulunmuyor ya da adı bir değişkene verilemiyor: {names}',
  '{n} variable was left out: token files can’t hold names with a “$”. {names}':
    '{n} değişken dışarıda bırakıldı: belirteç dosyaları içinde “$” olan adları tutamaz. {names}',
  '{n} variables were left out: token files can’t hold names with a “$”. {names}':
    '{n} değişken dışarıda bırakıldı: belirteç dosyaları içinde “$” olan adları tutamaz. {names}',
}
