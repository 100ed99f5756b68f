import type { Catalogue } from '../runtime.ts'

/** Turkish for what the service and the rules of organisations refuse with. */
export const refusals: Catalogue = {
  'This organization allows no public links': 'Bu kuruluş herkese açık bağlantılara izin vermiyor',
  'This organization wants a password on public links':
    'Bu kuruluş herkese açık bağlantılar için parola istiyor',
  'This organization wants public links to end sooner':
    'Bu kuruluş herkese açık bağlantıların daha erken sona ermesini istiyor',
  'This organization only allows generated passwords':
    'Bu kuruluş yalnızca oluşturulan parolalara izin veriyor',
  'This invitation isn’t there any more': 'Bu davet artık yok',
  // organisations: people and places
  "This person isn't in the organization any more": 'Bu kişi artık kuruluşta değil',
  "This request isn't there any more": 'Bu istek artık yok',
  "This workspace isn't there any more": 'Bu çalışma alanı artık yok',
  "This billing group isn't there any more": 'Bu fatura grubu artık yok',
  "This user group isn't there any more": 'Bu kullanıcı grubu artık yok',
  "This team isn't there any more": 'Bu ekip artık yok',
  "This library isn't there any more": 'Bu kitaplık artık yok',
  "This plugin isn't there any more": 'Bu eklenti artık yok',
  '"{typed}" isn\'t an email address': '"{typed}" bir e-posta adresi değil',
  '{email} is already in the organization': '{email} zaten kuruluşta',
  '{email} is a guest. Only an admin can change guests.':
    '{email} bir konuk. Konukları yalnızca bir yönetici değiştirebilir.',
  'An organization needs at least one admin': 'Bir kuruluşun en az bir yöneticisi olmalı',
  "You can't remove yourself": 'Kendini çıkaramazsın',
  'You have this seat already': 'Bu lisansın zaten var',
  'This request was already answered': 'Bu istek zaten yanıtlandı',
  'Only admins can change this': 'Bunu yalnızca yöneticiler değiştirebilir',
  'Only admins of the organization can do this': 'Bunu yalnızca kuruluşun yöneticileri yapabilir',
  'A workspace needs a name': 'Çalışma alanının bir adı olmalı',
  'A workspace needs at least one workspace admin':
    'Çalışma alanının en az bir çalışma alanı yöneticisi olmalı',
  'A workspace named "{name}" already exists': '"{name}" adlı bir çalışma alanı zaten var',
  'A billing group needs a name': 'Fatura grubunun bir adı olmalı',
  'A group needs a name': 'Grubun bir adı olmalı',
  'Choose a workspace': 'Bir çalışma alanı seç',
  "Members can't request plugins here": 'Üyeler burada eklenti isteyemez',
  'An admin has to answer your other requests first':
    'Önce bir yöneticinin diğer isteklerini yanıtlaması gerekiyor',
  'Only PNG, JPEG, WebP and GIF images can be used as an icon':
    'Simge olarak yalnızca PNG, JPEG, WebP ve GIF görselleri kullanılabilir',

  // settings and policies
  'Requires Zezarizeri+': 'Zezarizeri+ gerektirir',
  'Choose between 1 and {days} days': '1 ile {days} gün arasında bir değer seç',
  'The session timeout must be between 15 minutes and 14 days, in steps of 15 minutes':
    'Oturum zaman aşımı, 15 dakikalık adımlarla 15 dakika ile 14 gün arasında olmalı',
  'The idle session timeout must be between 12 hours and 14 days':
    'Boşta kalan oturumun zaman aşımı 12 saat ile 14 gün arasında olmalı',
  'Links must expire within 1 hour to 31 days': 'Bağlantıların süresi 1 saat ile 31 gün arasında dolmalı',
  'Turn on domain capture before restricting external content':
    'Dış içeriği kısıtlamadan önce alan adı yakalamayı aç',
  'No such policy': 'Böyle bir politika yok',
  'The title is 1 to {n} characters': 'Başlık 1 ile {n} karakter arasında olmalı',
  'The text is 1 to {n} characters': 'Metin 1 ile {n} karakter arasında olmalı',
  'Choose a date in the future, within 10 years': 'Önümüzdeki 10 yıl içinde bir tarih seç',
  'Only guests have an access expiration date': 'Yalnızca konukların erişim bitiş tarihi olur',
  "Key management can't be turned off, so Zezarizeri+ can't be removed":
    'Anahtar yönetimi kapatılamaz, bu yüzden Zezarizeri+ kaldırılamaz',
  'Key management is already on': 'Anahtar yönetimi zaten açık',
  'Only managed keys are available': 'Yalnızca yönetilen anahtarlar kullanılabilir',
  'Turn on key management first': 'Önce anahtar yönetimini aç',
  'Give the token a name': 'Belirtece bir ad ver',

  // sign-in, domains and networks
  'Set up SAML SSO first': "Önce SAML SSO'yu kur",
  'Test SAML SSO first': "Önce SAML SSO'yu dene",
  'Members must log in with SAML SSO. Change the authentication method first.':
    'Üyeler SAML SSO ile giriş yapmak zorunda. Önce kimlik doğrulama yöntemini değiştir.',
  'Members must log in with SAML SSO through this identity provider. Change the authentication method first.':
    'Üyeler bu kimlik sağlayıcısıyla SAML SSO üzerinden giriş yapmak zorunda. Önce kimlik doğrulama yöntemini değiştir.',
  "This identity provider isn't set up": 'Bu kimlik sağlayıcısı kurulu değil',
  'This identity provider is already configured': 'Bu kimlik sağlayıcısı zaten yapılandırılmış',
  'Choose the identity provider and its metadata': 'Kimlik sağlayıcısını ve meta verisini seç',
  'This configuration has no metadata URL': "Bu yapılandırmanın meta veri URL'si yok",
  "The metadata can't contain a DOCTYPE": 'Meta veri DOCTYPE içeremez',
  'The metadata has no entityID': 'Meta veride entityID yok',
  'The metadata has no SSO service with the HTTP-Redirect binding':
    'Meta veride HTTP-Redirect bağlamalı bir SSO hizmeti yok',
  'The metadata has no signing certificate': 'Meta veride imza sertifikası yok',
  'The metadata URL must start with https://': "Meta veri URL'si https:// ile başlamalı",
  'Enter the IdP Entity ID': 'IdP Varlık Kimliğini gir',
  'The IdP SSO Target URL must start with https://': "IdP SSO Hedef URL'si https:// ile başlamalı",
  "The IdP SSO Target URL isn't an address": "IdP SSO Hedef URL'si bir adres değil",
  'Add the signing certificate': 'İmza sertifikasını ekle',
  'Add a domain first': 'Önce bir alan adı ekle',
  'Verify every domain first': 'Önce tüm alan adlarını doğrula',
  '"{typed}" isn\'t a domain': '"{typed}" bir alan adı değil',
  "{domain} isn't added": '{domain} eklenmemiş',
  '{domain} is already added': '{domain} zaten eklenmiş',
  '{domain} is verified by another organization': '{domain} başka bir kuruluş tarafından doğrulanmış',
  "The TXT record wasn't found on {domain}": 'TXT kaydı {domain} üzerinde bulunamadı',
  "You can't remove the domain of your own email": 'Kendi e-postanın alan adını kaldıramazsın',
  "The European Union region isn't available": 'Avrupa Birliği bölgesi kullanılamıyor',
  '"{typed}" isn\'t an IP address or range': '"{typed}" bir IP adresi veya aralığı değil',
  '{cidr} is already in the list': '{cidr} zaten listede',
  'No such range': 'Böyle bir aralık yok',
  'Add at most 200 IP addresses and ranges': 'En fazla 200 IP adresi ve aralığı ekle',
  'Add at least one IP address or range': 'En az bir IP adresi veya aralığı ekle',
  'Verify every domain of the organization before turning on the IP allowlist':
    'IP izin listesini açmadan önce kuruluşun tüm alan adlarını doğrula',
  'Use an IPv4 range of /16 or narrower, or an IPv6 range of /32 or narrower':
    '/16 veya daha dar bir IPv4 aralığı ya da /32 veya daha dar bir IPv6 aralığı kullan',
  'A range is enforced after at least 24 hours in testing':
    'Bir aralık en az 24 saat denendikten sonra uygulanabilir',

  // files, folders and teams
  'There is nothing here, or not for you': 'Burada bir şey yok veya sana açık değil',
  'This file was deleted': 'Bu dosya silindi',
  'This file isn’t available at the moment': 'Bu dosya şu anda kullanılamıyor',
  'This file is in the trash': 'Bu dosya çöp kutusunda',
  'This file isn’t among your drafts any more': 'Bu dosya artık taslaklarının arasında değil',
  'This file isn’t in the trash': 'Bu dosya çöp kutusunda değil',
  'This file has content': 'Bu dosyanın içeriği var',
  'The files changed meanwhile': 'Dosyalar bu arada değişti',
  'The main file is in the trash. Restore it first.': 'Ana dosya çöp kutusunda. Önce onu geri yükle.',
  'The main file isn’t there yet': 'Ana dosya henüz gelmedi',
  'These changes aren’t kept any more': 'Bu değişiklikler artık saklanmıyor',
  'Folders stay in their organization': 'Klasörler kuruluşlarında kalır',
  'A folder can’t be moved into itself': 'Bir klasör kendi içine taşınamaz',
  'This folder is in the trash': 'Bu klasör çöp kutusunda',
  'This folder isn’t in the trash': 'Bu klasör çöp kutusunda değil',
  'Restore the folder around this one first': 'Önce bunu içeren klasörü geri yükle',
  'Choose where they go': 'Nereye gideceklerini seç',
  'This person owns the file': 'Dosyanın sahibi bu kişi',
  'Only people who were invited to this file can do that':
    'Bunu yalnızca bu dosyaya davet edilmiş kişiler yapabilir',
  'The owner stays. Make somebody else the owner first.': 'Sahip kalır. Önce başka birini sahip yap.',
  'You can edit this file': 'Bu dosyayı düzenleyebilirsin',
  'Confirm your email address first': 'Önce e-posta adresini doğrula',
  'Only somebody who has joined this file can own it':
    'Dosyanın sahibi yalnızca dosyaya katılmış biri olabilir',
  'This request was answered': 'Bu istek yanıtlandı',
  'Only admins of the organization can create teams': 'Yalnızca kuruluşun yöneticileri ekip oluşturabilir',
  'Only somebody in the team can own it': 'Ekibin sahibi yalnızca ekipten biri olabilir',
  'You are in this team through a user group. An admin can take you out of it.':
    'Bu ekipte bir kullanıcı grubu üzerinden yer alıyorsun. Bir yönetici seni çıkarabilir.',
  'Type the organization’s name to delete it': 'Kuruluşu silmek için adını yaz',
  'Confirm that you may share this font': 'Bu yazı tipini paylaşabileceğini onayla',
  'Font collections (.TTC) can’t be uploaded': 'Yazı tipi koleksiyonları (.TTC) yüklenemez',
  'Not a font file': 'Bu bir yazı tipi dosyası değil',
  'A font with this name is there already': 'Bu adda bir yazı tipi zaten var',
  'A file can’t use itself as a library': 'Bir dosya kendisini kitaplık olarak kullanamaz',
  'Somebody published a newer version meanwhile': 'Bu arada biri daha yeni bir sürüm yayımladı',
  'Someone else published this library': 'Bu kitaplığı başka biri yayımladı',

  // who is let in
  'Log in to do this': 'Bunu yapmak için giriş yap',
  'This account was deleted': 'Bu hesap silindi',
  'This account is suspended': 'Bu hesap askıya alındı',
  'This organization lets nobody in from outside': 'Bu kuruluş dışarıdan kimseyi almıyor',
  'Only an admin of the organization can invite somebody from outside':
    'Dışarıdan birini yalnızca kuruluşun bir yöneticisi davet edebilir',
  'People from outside have this file, and this organization lets none in':
    'Bu dosya dışarıdan kişilerde var ve bu kuruluş dışarıdan kimseyi almıyor',
  'Your guest access has ended': 'Konuk erişimin sona erdi',
  'This organization requires two-factor authentication of guests':
    'Bu kuruluş konuklardan iki adımlı doğrulama ister',
  'This organization only allows access from approved networks':
    'Bu kuruluş yalnızca onaylı ağlardan erişime izin verir',
  'Agree to the organization’s policies first': 'Önce kuruluşun politikalarını kabul et',
  'The organization that runs this network only allows its own accounts here':
    'Bu ağı işleten kuruluş burada yalnızca kendi hesaplarına izin verir',
  'This organization’s key can’t be reached. Try again later.':
    'Bu kuruluşun anahtarına ulaşılamıyor. Daha sonra yeniden dene.',
  'That isn’t this account’s address': 'Bu, bu hesabın adresi değil',
  'A name needs letters': 'Adda harf bulunmalı',
  'These settings are too large': 'Bu ayarlar çok büyük',
  'This setup expired. Start again.': 'Bu kurulumun süresi doldu. Yeniden başla.',
  'Two-factor authentication is on already': 'İki adımlı doğrulama zaten açık',
  'That code didn’t work. Try again.': 'Bu kod geçerli olmadı. Yeniden dene.',
  'That was fast. Go on in a minute.': 'Çok hızlı oldu. Bir dakika sonra devam et.',
  'That was enough for today. Go on tomorrow.': 'Bugünlük bu kadar. Yarın devam et.',
  'The server is out of storage. Whoever runs it can make room.':
    'Sunucuda depolama alanı kalmadı. Hizmeti yöneten yer açabilir.',
  'This account has as many previews as it may. Unpublish some first.':
    'Bu hesabın önizlemeleri sınıra ulaştı. Önce bazılarını yayından kaldır.',
  'This account holds as many files as it may. Delete some first.':
    'Bu hesabın dosyaları sınıra ulaştı. Önce bazılarını sil.',
  'This account’s storage is full. Delete files or versions first.':
    'Bu hesabın depolama alanı dolu. Önce dosya veya sürüm sil.',
  'Google Fonts can’t be reached. Try again in a moment.':
    "Google Fonts'a ulaşılamıyor. Biraz sonra yeniden dene.",
  'Too many open files': 'Çok fazla açık dosya var',
  'The allowlist is full': 'İzin listesi dolu',
  'Operators can’t be suspended': 'Hizmeti yönetenler askıya alınamaz',
  'This service has no log-in with Google': 'Bu hizmette Google ile giriş yok',
  'This file’s team was deleted. An admin can restore it.':
    'Bu dosyanın ekibi silindi. Bir yönetici onu geri yükleyebilir.',
  'This file’s folder is in the trash. Restore it to open the file.':
    'Bu dosyanın klasörü çöp kutusunda. Dosyayı açmak için klasörü geri yükle.',
}
