/** Why a backup was refused, and the way out, in English and in Kinyarwanda. */
export const damagedDatabase = [
  'The business database is damaged, so this backup was not kept. Try again; if it continues, close Orvanta, copy its data folder (on Windows %APPDATA%\\Quillmart) to another disk, start Orvanta again and restore the newest earlier backup. What was entered since that backup is lost.',
  'Amakuru y’ubucuruzi kuri iyi mudasobwa yangiritse, bityo iyi backup ntiyabitswe. Ongera ugerageze; niba bikomeje, funga Orvanta, ukopere folder y’amakuru yayo (kuri Windows ni %APPDATA%\\Quillmart) ku yindi disiki, wongere ufungure Orvanta, hanyuma ugarure backup iheruka mu zabanje. Ibyanditswe nyuma y’iyo backup birabura.',
] as const
