import type { Catalogue } from '../runtime.ts'

/** Turkish for accounts and signing in. */
export const access: Catalogue = {
  "Not an organization's single sign-on.": 'Bir kuruluşun tek oturum açma adresi değil.',
  'You can be signed in to {n} accounts at most. Sign out of one first.':
    'En fazla {n} hesapta oturum açık olabilir. Önce birinden çıkış yap.',
  'sign-in cancelled': 'oturum açma iptal edildi',
  "the browser didn't come back": 'tarayıcıdan yanıt gelmedi',
  'This sign-in link is out of date. Start again from Mirelo.':
    'Bu oturum açma bağlantısı artık geçerli değil. Mirelo’dan yeniden başla.',
  "You're signed in. You can close this tab and go back to Mirelo.":
    'Oturum açtın. Bu sekmeyi kapatıp Mirelo’ya dönebilirsin.',
  'You can close this tab.': 'Bu sekmeyi kapatabilirsin.',
  'Sign-in was cancelled. You can close this tab.': 'Oturum açma iptal edildi. Bu sekmeyi kapatabilirsin.',
  'Sign-in was cancelled.': 'Oturum açma iptal edildi.',
  'This server takes no new accounts.': 'Bu sunucu yeni hesap kabul etmiyor.',
  'Your organization asks you to log in with its single sign-on.':
    'Kuruluşun, kendi tek oturum açma yöntemiyle giriş yapmanı istiyor.',
  'Your organization’s single sign-on didn’t confirm who you are.':
    'Kuruluşunun tek oturum açma hizmeti kimliğini doğrulamadı.',
  'Confirm your email address first, then log in.': 'Önce e-posta adresini doğrula, sonra giriş yap.',
  'Your organization doesn’t allow logging in from this network.':
    'Kuruluşun bu ağdan giriş yapılmasına izin vermiyor.',
  'The server gave no session. Try again.': 'Sunucu oturum açmadı. Yeniden dene.',
  'Connect to a server first.': 'Önce bir sunucuya bağlan.',
  'Enter an address such as https://files.example.com.': 'https://files.example.com gibi bir adres gir.',
  'Your administrator doesn’t allow this server.': 'Yöneticin bu sunucuya izin vermiyor.',
  'There is no Mirelo cloud service at {server}.': '{server} adresinde bir Mirelo bulut hizmeti yok.',
  'Log out first.': 'Önce çıkış yap.',
  Welcome: 'Hoş geldin',
  Account: 'Hesap',
  'Work with others': 'Başkalarıyla çalış',
  'Work with others…': 'Başkalarıyla çalış…',
  'Log in': 'Giriş yap',
  'Log in…': 'Giriş yap…',
  'Share files and draw together through a Mirelo cloud service. Your files stay on this computer as well.':
    'Bir Mirelo bulut hizmeti üzerinden dosya paylaş ve birlikte çiz. Dosyaların bu bilgisayarda da kalır.',
  'Address of the service': 'Hizmetin adresi',
  'Change theme': 'Temayı değiştir',
  'Use system setting': 'Sistem ayarını kullan',
  'Add account': 'Hesap ekle',
  'Log out': 'Çıkış yap',
  'Log out of all accounts': 'Tüm hesaplardan çıkış yap',
  'Waiting for the browser…': 'Tarayıcı bekleniyor…',
  'Log in with Google…': 'Google ile giriş yap…',
  'Log in timed out. Try again.': 'Giriş zaman aşımına uğradı. Yeniden dene.',
  'Couldn’t log in. Try again.': 'Giriş yapılamadı. Yeniden dene.',
  'Welcome to Mirelo': 'Mirelo’ya hoş geldin',
  'Log in to open your files and start designing.': 'Dosyalarını açıp tasarlamaya başlamak için giriş yap.',
  'Log in with Google': 'Google ile giriş yap',
  'Log in with SSO': 'SSO ile giriş yap',
  'Log in with SSO?': 'SSO ile giriş yapılsın mı?',
  'A link wants to log you in to Mirelo. Log in only if you came from your organization’s own page.':
    'Bir bağlantı, Mirelo’da oturumunu açmak istiyor. Yalnızca kuruluşunun kendi sayfasından geldiysen giriş yap.',
  'Waiting for Google…': 'Google bekleniyor…',
  'Waiting for single sign-on…': 'Tek oturum açma bekleniyor…',
  'Finish logging in in the window that opened.': 'Açılan pencerede girişi tamamla.',
  'Copy address': 'Adresi kopyala',
  'No window? Open this address in a browser on this computer:':
    'Pencere açılmadı mı? Bu adresi bu bilgisayardaki bir tarayıcıda aç:',
  'Are you still there?': 'Hâlâ orada mısın?',
  'For your security, you’ll be logged out in {n} seconds because you’ve been inactive.':
    'Etkin olmadığın için güvenliğin adına {n} saniye içinde oturumun kapatılacak.',
  "You'll be logged out soon": 'Oturumun yakında kapatılacak',
  "For your security, you'll be logged out because you've been inactive.":
    'Etkin olmadığın için güvenliğin adına oturumun kapatılacak.',
  'Stay logged in': 'Oturumu açık tut',
  'The link leads to {server}, and you’re logged in to {other}.':
    'Bağlantı {server} adresine götürüyor, sen ise {other} sunucusunda oturum açtın.',
  'Use another server…': 'Başka bir sunucu kullan…',
  'Continue without an account': 'Hesap olmadan devam et',
}
