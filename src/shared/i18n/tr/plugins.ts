import type { Catalogue } from '../runtime.ts'

/** Turkish for plugins: running them, and making them. */
export const plugins: Catalogue = {
  // menus
  'Run last plugin': 'Son eklentiyi çalıştır',
  'None saved': 'Kayıtlı eklenti yok',
  'Find plugins…': 'Eklenti bul…',
  'Manage plugins in development…': 'Geliştirilen eklentileri yönet…',
  'New plugin…': 'Yeni eklenti…',
  'Import plugin from manifest…': 'Manifest dosyasından eklenti içe aktar…',
  'Open console': 'Konsolu aç',
  'Restart when files change': 'Dosyalar değişince yeniden başlat',
  'Use developer VM': 'Geliştirici sanal makinesini kullan',

  // running
  'Running {name}': '{name} çalışıyor',
  'Loading {n} pages': '{n} sayfa yükleniyor',
  '{name} took too long and was stopped': '{name} çok uzun sürdü ve durduruldu',
  '{name} sent too many messages and was stopped': '{name} çok fazla mesaj gönderdi ve durduruldu',
  '{name} wants to open {address}': '{name} şu adresi açmak istiyor: {address}',
  '{name} failed: {error}': '{name} başarısız oldu: {error}',
  'Couldn’t load {name}: {error}': '{name} yüklenemedi: {error}',
  'This plugin is made for another editor': 'Bu eklenti başka bir düzenleyici için yapılmış',
  'Developing plugins needs the desktop app': 'Eklenti geliştirmek için masaüstü uygulaması gerekir',
  'Private plugins need the workspace': 'Özel eklentiler için çalışma alanı gerekir',

  // Dev Mode
  'No plugins for Dev Mode': 'Geliştirici Modu için eklenti yok',
  'Plugins made for Dev Mode (editorType “dev”) show up here.':
    'Geliştirici Modu için yapılmış eklentiler (editorType “dev”) burada görünür.',
  'Choose its language in Inspect › Code': 'Dilini İncele › Kod bölümünden seç',
  Pinned: 'Sabitlendi',
  'Pin to top': 'Üste sabitle',
  Unpin: 'Sabitlemeyi kaldır',
  '{name} couldn’t be started': '{name} başlatılamadı',
  'Generating code…': 'Kod üretiliyor…',
  'No code for this layer.': 'Bu katman için kod yok.',
  'Code generation timed out': 'Kod üretimi zaman aşımına uğradı',

  // making
  'Create a plugin': 'Eklenti oluştur',
  Editor: 'Düzenleyici',
  'Vuzir design': 'Vuzir tasarım',
  'Name your plugin': 'Eklentine ad ver',
  Template: 'Şablon',
  'Save as': 'Farklı kaydet',
  'Run once': 'Bir kez çalışan',
  'Custom UI': 'Kendi penceresi olan',
  'Inspect panel': 'İnceleme paneli',
  'Code generation': 'Kod üretimi',
  'Plugins in development': 'Geliştirilen eklentiler',
  'No plugins yet': 'Henüz eklenti yok',
  'Remove {name} from the list': '{name} eklentisini listeden çıkar',
  'Import new plugin from manifest': 'Manifest dosyasından yeni eklenti içe aktar',
  'Plugin manifest': 'Eklenti manifesti',
  'Save plugin as': 'Eklentiyi farklı kaydet',
  '“{name}” already exists and isn’t an empty folder': '“{name}” zaten var ve boş bir klasör değil',
  'This development plugin isn’t imported': 'Bu geliştirme eklentisi içe aktarılmamış',
  '“{file}” isn’t inside the plugin’s folder': '“{file}” eklentinin klasöründe değil',
  'Couldn’t find “{file}” in the plugin’s folder': '“{file}” eklentinin klasöründe bulunamadı',
  '“{file}” is larger than {mb} MB': '“{file}” {mb} MB’tan büyük',
  'Couldn’t read {path}': '{path} okunamadı',
  'The manifest isn’t valid JSON': 'Manifest geçerli bir JSON değil',
  'The manifest has errors:': 'Manifestte hatalar var:',
}
