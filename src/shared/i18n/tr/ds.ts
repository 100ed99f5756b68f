import type { Catalogue } from '../runtime.ts'

/** Turkish for the design system's controls. */
export const ds: Catalogue = {
  Mixed: 'Karışık',
  Rename: 'Yeniden adlandır',
  Search: 'Ara',
  Clear: 'Temizle',
  Dismiss: 'Kapat',
  Close: 'Kapat',
  Expand: 'Genişlet',
  Collapse: 'Daralt',
  'Toggle locking': 'Kilitle veya aç',
  'Toggle visibility': 'Göster veya gizle',
  'Unsaved changes': 'Kaydedilmemiş değişiklikler',
  Loading: 'Yükleniyor',
  'Restart to update': 'Güncellemek için yeniden başlat',
  'Checking for updates…': 'Güncellemeler denetleniyor…',
  'Downloading update': 'Güncelleme indiriliyor',
}
