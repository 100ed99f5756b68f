import type { Catalogue } from '../../src/shared/i18n/index.ts'

/** Turkish for the service's pages. */
export const turkish: Catalogue = {
  'Log in to Mirelo': "Mirelo'ya giriş yap",
  'Log in': 'Giriş yap',
  'Create your account': 'Hesabını oluştur',
  'Create account': 'Hesap oluştur',
  'Create an account': 'Hesap oluştur',
  'I have an account': 'Hesabım var',
  Cancel: 'İptal',
  Name: 'Ad',
  Email: 'E-posta',
  Password: 'Parola',
  'At least 8 characters': 'En az 8 karakter',
  'Set-up code (only to run this service)': 'Kurulum kodu (yalnızca bu hizmeti yönetmek için)',
  'Email or password isn’t right.': 'E-posta veya parola doğru değil.',
  'That account couldn’t be made. If the address has one already, log in.':
    'Bu hesap oluşturulamadı. Adresin zaten bir hesabı varsa giriş yap.',
  'The set-up code isn’t right.': 'Kurulum kodu doğru değil.',
  'That didn’t work': 'Bu olmadı',
  'Too many tries. Wait a while.': 'Çok fazla deneme. Biraz bekle.',
  'Too many requests. Wait a moment.': 'Çok fazla istek. Biraz bekle.',
  'This sign-in link isn’t complete. Start again from Mirelo.':
    "Bu giriş bağlantısı eksik. Mirelo'dan yeniden başla.",
  'Something went wrong here. Try again.': 'Burada bir şeyler ters gitti. Yeniden dene.',
  '{name} shared “{file}” with you': '{name} seninle “{file}” dosyasını paylaştı',
  '{name} shared the file “{file}” with you in Mirelo.':
    "{name} Mirelo'da seninle “{file}” dosyasını paylaştı.",
  'To open it, connect Mirelo to {server} and create an account with this email address.':
    "Açmak için Mirelo'yu {server} adresine bağla ve bu e-posta adresiyle hesap oluştur.",
  'Open in Mirelo': "Mirelo'da aç",
}
