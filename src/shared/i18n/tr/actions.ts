import type { Catalogue } from '../runtime.ts'

/** Turkish for the Actions menu, the drawing tools, plugins' menus and the dialogs about the file itself. */
export const actions: Catalogue = {
  'Actions…': 'Eylemler…',
  'All actions': 'Tüm eylemler',
  'Search actions': 'Eylemlerde ara',
  'Search components': 'Bileşenlerde ara',
  'Search plugins': 'Eklentilerde ara',
  'Not available now': 'Şu anda kullanılamıyor',
  'Reset variable modes': 'Değişken modlarını sıfırla',

  // plugins
  Development: 'Geliştirme',
  Saved: 'Kaydedilenler',
  'Saved plugins': 'Kayıtlı eklentiler',
  'Save plugin': 'Eklentiyi kaydet',
  'Remove from saved plugins': 'Kayıtlı eklentilerden çıkar',
  'Your organization': 'Kuruluşun',
  'your organization': 'kuruluşun',

  // AI
  AI: 'Yapay zekâ',
  'Image editing': 'Görsel düzenleme',
  'First draft': 'İlk taslak',
  'Rename layers': 'Katmanları yeniden adlandır',
  'Rewrite text': 'Metni yeniden yaz',
  'Shorten text': 'Metni kısalt',
  'Translate text': 'Metni çevir',
  'Replace content': 'İçeriği değiştir',
  'Add interactions': 'Etkileşim ekle',
  'Make an image': 'Görsel oluştur',
  'Edit image': 'Görseli düzenle',
  'Remove background': 'Arka planı kaldır',
  'Isolate object': 'Nesneyi ayır',
  'Erase object': 'Nesneyi sil',
  'Expand image': 'Görseli genişlet',
  'Boost resolution': 'Çözünürlüğü artır',
  Vectorize: 'Vektöre dönüştür',
  'AI features are off for your organization': 'Yapay zekâ özellikleri kuruluşunda kapalı',
  "An admin turned them off in the organization's settings.":
    'Bir yönetici bunları kuruluş ayarlarından kapattı.',
  'AI features are turned off': 'Yapay zekâ özellikleri kapalı',
  'Turn them on in Settings › AI.': 'Ayarlar › Yapay zekâ bölümünden açabilirsin.',
  "You're out of AI credits": 'Yapay zekâ kredin bitti',
  'They reset on {date}. Rename layers still works.':
    '{date} tarihinde yenilenir. Katmanları yeniden adlandırma yine de çalışır.',
  'AI balance': 'Yapay zekâ bakiyesi',

  // drawing
  'Pencil settings': 'Kurşun kalem ayarları',
  'Brush settings': 'Fırça ayarları',
  'Dynamic stroke': 'Dinamik kontur',
  'Dynamic stroke settings': 'Dinamik kontur ayarları',
  'Stretch brush': 'Esneyen fırça',
  'Scatter brush': 'Saçılan fırça',
  'Brush “{name}” created': '“{name}” fırçası oluşturuldu',

  // the file's place and colours
  'Move to folder': 'Klasöre taşı',
  'Moved to {name}': '{name} konumuna taşındı',
  'Couldn’t move the file: {error}': 'Dosya taşınamadı: {error}',
  'Color profile…': 'Renk profili…',
  '{profile} (current)': '{profile} (şu anki)',
  Change: 'Değişiklik',
  Convert: 'Dönüştür',
  Assign: 'Ata',
  'Convert to {profile}': '{profile} profiline dönüştür',
  'Assign {profile}': '{profile} ata',
  'Colors keep how they look; their values change ({from} → {to}).':
    'Renklerin görünümü aynı kalır, değerleri değişir ({from} → {to}).',
  'Color values stay as they are; colors will look different in {to}.':
    'Renk değerleri aynı kalır; renkler {to} profilinde farklı görünür.',
  'Colors outside sRGB will be clamped.': 'sRGB dışındaki renkler en yakın renge çekilir.',
}
