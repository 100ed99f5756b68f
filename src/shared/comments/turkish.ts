import type { Catalogue } from '../i18n/index.ts'

/** Turkish for comments. It goes into `TR` with the first screen that shows them. */
export const comments: Catalogue = {
  You: 'Sen',
  'A comment needs some text': 'Yorum boş olamaz',
  'A comment can be up to {n} characters long': 'Bir yorum en çok {n} karakter olabilir',
  'A new comment needs its place': 'Yeni bir yorumun yeri belli olmalı',
  'No such thread': 'Böyle bir yorum dizisi yok',
  'This comment was deleted': 'Bu yorum silindi',
  'Files can be added to comments in local files only for now':
    'Yorumlara şimdilik yalnızca yerel dosyalarda dosya eklenebilir',
  'Log in to comment in shared files': 'Paylaşılan dosyalara yorum yapmak için giriş yap',
  'You can add up to {n} file': 'En çok {n} dosya ekleyebilirsin',
  'You can add up to {n} files': 'En çok {n} dosya ekleyebilirsin',
  'Only images, GIFs and videos can be added: {names}':
    'Yalnızca görseller, GIF’ler ve videolar eklenebilir: {names}',
  'Already added: {names}': 'Zaten eklendi: {names}',
  'Videos can be up to {n} MB: {names}': 'Videolar en çok {n} MB olabilir: {names}',
  'Images can be up to {n} MB: {names}': 'Görseller en çok {n} MB olabilir: {names}',
  "Couldn't upload {names}": 'Yüklenemedi: {names}',
  "Couldn't save the comment": 'Yorum kaydedilemedi',
  'You will be notified about replies': 'Yanıtlar sana bildirilecek',
  'You will be notified about all comments in this file': 'Bu dosyadaki tüm yorumlar sana bildirilecek',
  'You will be notified about replies and @mentions': 'Yanıtlar ve @bahsetmeler sana bildirilecek',
  Manage: 'Yönet',
  'Comment resolved': 'Yorum çözüldü',
  'Copied link to clipboard': 'Bağlantı panoya kopyalandı',
  'Smileys & People': 'İfadeler ve İnsanlar',
  'Animals & Nature': 'Hayvanlar ve Doğa',
  'Food & Drink': 'Yiyecek ve İçecek',
  Activity: 'Etkinlik',
  'Travel & Places': 'Seyahat ve Yerler',
  Objects: 'Nesneler',
  Symbols: 'Semboller',
  Flags: 'Bayraklar',
}
