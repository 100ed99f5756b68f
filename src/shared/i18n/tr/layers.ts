import type { Catalogue } from '../runtime.ts'

/** Turkish for pages, layers, rulers, the clipboard and the small windows of the canvas. */
export const layers: Catalogue = {
  // pages and layers
  'File name': 'Dosya adı',
  "The file couldn't be renamed": 'Dosya yeniden adlandırılamadı',
  'Edit file menu': 'Dosya menüsü',
  'Layers panel': 'Katmanlar paneli',
  Variables: 'Değişkenler',
  Pages: 'Sayfalar',
  'Add new page': 'Yeni sayfa ekle',
  "Adding pages needs the engine's page commands": 'Sayfa eklemek için motorun sayfa komutları gerekir',
  "The layers can't go there": 'Katmanlar oraya taşınamaz',

  // kinds of layers
  Slot: 'Yuva',
  'Transform group': 'Dönüşüm grubu',
  Star: 'Yıldız',
  Variant: 'Varyant',

  // rulers, fields and links on the canvas
  Frames: 'Çerçeveler',
  'Previous frame': 'Önceki çerçeve',
  'Next frame': 'Sonraki çerçeve',
  'Paste or type a link': 'Bağlantı yapıştır veya yaz',
  "This isn't a link to a page or a layer": 'Bu, bir sayfaya veya katmana giden bağlantı değil',
  'Copied {color} to clipboard': '{color} panoya kopyalandı',

  // small windows
  'Nudge amount': 'Kaydırma miktarı',
  'Small nudge': 'Küçük adım',
  'Big nudge': 'Büyük adım',
  'Pathfinder options': 'Yol bulucu seçenekleri',
  Precision: 'Hassasiyet',
  'Remove redundant points': 'Gereksiz noktaları kaldır',
  'Divide and Outline will remove unpainted artwork': 'Böl ve Ana hat, boyanmamış çizimleri kaldırır',
  Defaults: 'Varsayılanlar',
  'Accessibility settings': 'Erişilebilirlik ayarları',
  'Screen reader': 'Ekran okuyucu',
  'Adapt content to screen readers': 'İçeriği ekran okuyuculara uyarla',
  'Underline links': 'Bağlantıların altını çiz',
  'Actions menu focus': 'Eylemler menüsünde odak',
  'Simplify focus navigation in the Actions menu': 'Eylemler menüsünde odak gezinmesini kolaylaştır',
  'Enhanced contrast': 'Artırılmış karşıtlık',
  'When enabled, contrast between text and controls and their backgrounds will be increased':
    'Açıkken metin ve denetimler ile arka planları arasındaki karşıtlık artırılır',
  'Shortcuts in text fields': 'Metin alanlarında kısayollar',
  'Ignore Mirelo-specific shortcuts in text fields': 'Metin alanlarında Mirelo kısayollarını yok say',
  'Rotation shortcuts': 'Döndürme kısayolları',
  'Use Ctrl+Alt+↑/↓ to rotate layers': 'Katmanları döndürmek için Ctrl+Alt+↑/↓ kullan',
  'Follow spotlight automatically': 'Spot ışığını otomatik izle',
  'Automatically follow a collaborator when they turn on spotlight in a file':
    'Bir dosyada spot ışığını açan kişiyi otomatik olarak izle',

  // for screen readers
  'Nothing selected': 'Hiçbir şey seçili değil',
  '{n} layer selected': '{n} katman seçili',
  '{n} layers selected': '{n} katman seçili',
  '{name}, {kind}, selected': '{name}, {kind}, seçili',
}
