/*
 * Turns the wording of a refusal into words that tell the user what to do, in English and in
 * Kinyarwanda. A message goes in at the bottom, is held against the patterns from the top of the
 * table down, and the first that fits supplies both texts, with the pattern's groups filled into
 * their placeholders. The link is the wording alone: whoever rephrases a refusal where it arises
 * must change its pattern here, or the advice silently stops appearing. Words borrowed from the
 * sign-in texts have their own placeholder renamed once, as the table is built, so that they are
 * filled like the rest.
 */
import { damagedDatabase } from '../../../shared/damagedDatabase.ts'
import { signIn } from '../../text/signIn.ts'
import type { Bilingual } from '../../text/texts.ts'

/**
 * Refusals that tell nobody what to do, or only in English, and what is said in their place. Where the English text is
 * empty the refusal stands for itself. Each `{detail}` in a text is a name or figure that a group matches. A pattern
 * without `^` also finds a refusal behind "Employee access needs an automatic secure retry:", which the connected mode's
 * status puts in front.
 */
export const advice: readonly (readonly [RegExp, Bilingual])[] = [
  [
    /^(SHARED_STAFF_REFRESH_REQUIRED$|Shared staff authority watermark|Offline staff authority requires connected|Financial event actor authority mismatch)/,
    [
      'Staff access on this device needs renewal. Connect to the Internet and sign in again; if it continues, ask the Owner to review access.',
      'Uburenganzira bwo gukorera kuri iki gikoresho bukeneye kuvugururwa. Huza Internet wongere winjire; niba bikomeje, saba nyir’ubucuruzi gusuzuma uburenganzira.',
    ],
  ],
  [
    /Offline staff authority expired or invalid/,
    [
      'Staff access on this device needs renewal, or its clock is wrong. Turn on automatic date and time in Windows, connect to the Internet and sign in again; if it continues, ask the Owner to review access.',
      'Uburenganzira bwo gukorera kuri iki gikoresho bukeneye kuvugururwa, cyangwa isaha yacyo si yo. Fungura uburyo Windows ihita ivugurura itariki n’isaha, uhuze Internet wongere winjire; niba bikomeje, saba nyir’ubucuruzi gusuzuma uburenganzira.',
    ],
  ],
  [
    /invalid_envelope/,
    [
      'The Cloud refused the staff access that this computer sent. Its clock is probably wrong: turn on automatic date and time in Windows, then try again; if it continues, contact Velkor support.',
      'Cloud yanze konti z’abakozi iyi mudasobwa yohereje. Birashoboka ko isaha yayo atari yo: fungura uburyo Windows ihita ivugurura itariki n’isaha, wongere ugerageze; niba bikomeje, menyesha support ya Velkor.',
    ],
  ],
  [
    /^Shared staff marker is missing/,
    [
      'This computer has no staff sign-ins from the Cloud yet. After a recovery they arrive by themselves: stay connected to the Internet and try again in a minute. If it continues, contact Velkor support.',
      'Iyi mudasobwa ntirabona konti z’abakozi zivuye kuri Cloud. Nyuma yo gusubizaho amakuru ziza ubwazo: guma kuri Internet wongere ugerageze nyuma y’umunota. Niba bikomeje, menyesha support ya Velkor.',
    ],
  ],
  [
    /^(Shared|Offline) staff clock rollback/,
    [
      'This computer’s clock has been set back. Correct its date and time; if they are right, connect to the Internet and sign in again.',
      'Isaha y’iyi mudasobwa yasubijwe inyuma. Kosora itariki n’isaha; niba ari byo, huza Internet wongere winjire.',
    ],
  ],
  [
    /^Shared staff identity is disabled/,
    [
      'This account is disabled on this computer. Ask the Owner.',
      'Iyi konti yahagaritswe kuri iyi mudasobwa. Baza nyir’ubucuruzi.',
    ],
  ],
  [
    /^This account is for another branch/,
    [
      'This account is for another branch. To work here too, ask the Owner to add an account with another username on this computer, and to choose “Publish staff to business”.',
      'Iyi konti ni iy’irindi shami. Kugira ngo ukorere na hano, saba nyir’ubucuruzi kongera konti ifite irindi zina ryo kwinjira kuri iyi mudasobwa, no guhitamo “Ohereza abakozi ku kigo”.',
    ],
  ],
  [
    /^Staff identity conflict/,
    [
      'A username that was added on this computer already belongs to somebody else in the business. Disable that account here, then publish again.',
      'Izina ryo kwinjira ryongewe kuri iyi mudasobwa risanzwe ari iry’undi mukozi w’ubu bucuruzi. Zimya iyo konti hano, hanyuma wongere wohereze abakozi.',
    ],
  ],
  [
    /^Managed devices cannot forward staff verifiers/,
    [
      'Your staff already sign in through the Cloud, so only the list is to be published: untick “Enable staff business sign-in”, choose “Publish directory only”, and try again.',
      'Abakozi bawe basanzwe binjira bakoresheje Cloud, hakenewe kohereza urutonde gusa: kura akamenyetso kuri “Emera abakozi kwinjira”, uhitemo “Ohereza urutonde gusa”, wongere ugerageze.',
    ],
  ],
  [
    /Employee directory needs review/,
    [
      'The Cloud has another list of your staff than this computer, for example from before a restore. Employees can’t connect another computer until you have reviewed it: open Staff and choose “Publish staff to business”.',
      'Urutonde rw’abakozi ruri kuri Cloud rutandukanye n’urwo kuri iyi mudasobwa, wenda ni urwa mbere yo gusubizaho amakuru. Nta mukozi ushobora guhuza indi mudasobwa utararusuzuma: fungura Abakozi, uhitemo “Ohereza abakozi ku kigo”.',
    ],
  ],
  [
    /^Offline staff too many attempts/,
    [
      'Too many sign-in attempts. Try again in half a minute.',
      'Kugerageza kwinjira byabaye byinshi. Ongera ugerageze nyuma y’amasegonda 30.',
    ],
  ],
  [
    /^The first download of this business is not finished/,
    [
      'This computer cannot sell yet: prices and taxes are still arriving. First the Owner or the inventory manager must open Inventory → Transfers and choose the product of each line that lacks one.',
      'Iyi mudasobwa ntiragurisha: ibiciro n’imisoro biracyaza. Nyir’ubucuruzi cyangwa ushinzwe ububiko abanze afungure Ububiko → Transfers, ahitemo igicuruzwa cya buri murongo utagifite.',
    ],
  ],
  [
    /^Tax groups cannot be used/,
    [
      'Tax groups work on one computer only. The staff of this business sign in through the Cloud, so it must be connected again within a day, and then it could no longer sell.',
      'Amatsinda y’imisoro akora kuri mudasobwa imwe gusa. Abakozi b’ubu bucuruzi binjira bakoresheje Cloud, bityo bugomba kongera guhuzwa mu munsi umwe, kandi icyo gihe ntibwakongera kugurisha.',
    ],
  ],
  [
    /^This item is kept on another desktop/,
    [
      'This item is kept on another desktop. Share the inventory with the Cloud to use it here.',
      'Iki gicuruzwa kibikwa ku yindi mudasobwa. Sangira ububiko na Cloud kugira ngo ugikoreshe hano.',
    ],
  ],
  [
    /^The stock of this sale has not arrived/,
    [
      'The stock of this sale has not arrived from the other desktop yet. Connect both to the Internet and try again in a minute.',
      'Amakuru y’ububiko y’iri gurisha ntaragera kuri iyi mudasobwa. Huza mudasobwa zombi kuri Internet wongere ugerageze nyuma y’umunota.',
    ],
  ],
  [
    /(profile field|Business configuration) is too large/,
    [
      'The business logo is too large for the other computers, so your settings can’t be shared. In Settings → Business & appearance, choose the logo again and save: it is made smaller by itself.',
      'Logo y’ubucuruzi ni nini cyane ku zindi mudasobwa, bituma igenamiterere ridasangirwa. Mu Igenamiterere → Ubucuruzi n’imigaragarire, ongera uhitemo logo maze ubike: ihita igabanywa ubwayo.',
    ],
  ],
  [
    /duplicate expense category identity or name/,
    [
      'Two expense categories have the same name but for capital letters, so your settings can’t be shared. Rename one of them under Finance → Expense categories.',
      'Ibyiciro bibiri bya dépenses byitwa kimwe, uretse inyuguti nkuru, bituma igenamiterere ridasangirwa. Hindurira izina kimwe muri byo: Imari → Ibyiciro bya dépenses.',
    ],
  ],
  [
    /^This computer can no longer open the staff/,
    [
      '',
      'Konti z’abakozi ntizifunguka kuri iyi mudasobwa. Windows ni nshya, cyangwa folder yavuye ku yindi. Funga Orvanta, uhindure izina rya folder %APPDATA%\\Quillmart, wongere uhuze mudasobwa n’ubucuruzi.',
    ],
  ],
  [/^The business database is damaged/, damagedDatabase],
  [
    /^database or disk is full$/,
    [
      'The disk of this computer is full, so nothing can be saved. Make some room: empty the Recycle Bin, or delete the oldest backups in “Quillmart Backups”, among your documents or in %APPDATA%\\Quillmart.',
      'Disiki y’iyi mudasobwa yuzuye, nta kintu gishobora kubikwa. Yiboneremo umwanya: siba ibiri muri Recycle Bin, cyangwa backup za kera ziri muri “Quillmart Backups”, mu nyandiko zawe (Documents) cyangwa muri %APPDATA%\\Quillmart.',
    ],
  ],
  [
    /^CSV is missing required column: name/,
    [
      'No column is called “name”. Delete whatever stands above the headings, and call the column of the products’ names “name”. If it still isn’t found, open the file in Notepad: where semicolons separate the columns, as on a French computer, replace each comma with a point, then each semicolon with a comma, and save it.',
      'Nta nkingi yitwa “name” ibonetse. Siba ibiri hejuru y’amazina y’inkingi, kandi inkingi y’amazina y’ibicuruzwa uyite “name”. Niba ikomeje kutaboneka, fungura dosiye muri Notepad: niba inkingi zitandukanyijwe na “;” nk’uko bigenda kuri mudasobwa y’igifaransa, ahari “,” ushyireho “.”, hanyuma ahari “;” ushyireho “,”, maze uyibike.',
    ],
  ],
  [
    // Word and Excel make one of every address that is typed.
    /^External Office relationships/,
    [
      'This file holds a link, such as an e-mail address or a website, so it can’t be read automatically. Open it in Word or Excel, copy the table, and paste it below.',
      'Iyi dosiye irimo link, nk’aderesi ya imeyili cyangwa urubuga rwa Internet, bituma ORVANTA itabasha kuyisoma. Yifungure muri Word cyangwa Excel, ukoporore (copy) imbonerahamwe, uyishyire hasi aha (paste).',
    ],
  ],
  [
    /^(.+): the spreadsheet has shortened/,
    [
      '',
      '{detail}: porogaramu y’imbonerahamwe yagabanyije imibare ya barcode cyangwa SKU. Mu rutonde rw’umwimerere, shyira iyo nkingi mu mibare idafite ibice, wongere urubike nka CSV.',
    ],
  ],
  [
    /^(.+): (.+) may be thousands/,
    ['', '{detail}: {detail} ishobora kuba ibihumbi cyangwa igice. Andika umubare wuzuye, nta kadomo karimo.'],
  ],
  [
    /^Invalid (CSV|Excel|PDF) report$/,
    [
      'This is too much for one file. Choose fewer days, such as a month or a quarter.',
      'Ibi ni byinshi kuri dosiye imwe. Hitamo iminsi mike, nk’ukwezi cyangwa igihembwe.',
    ],
  ],
  [
    /^A Commande line was changed elsewhere/,
    [
      'This Commande was changed in another window meanwhile. Close this form and press “Edit Commande” again, so that nothing is lost from the bill.',
      'Iyi commande yahinduwe mu rindi dirishya. Funga iyi fomu, wongere ukande “Hindura commande”, kugira ngo hatagira ikibura kuri fagitire.',
    ],
  ],
  [
    /^Open (a cashier shift|your own till) before/,
    [
      'Open a cashier shift first: go to Control → Cashier shifts.',
      'Banza ufungure shift: jya ku Igenzura, ahanditse “Shifts z’abagurisha”.',
    ],
  ],
  [
    // The till has compared them before it asks: the total is another one since.
    /^(Payment allocations must equal the sale total|Total paid now cannot exceed the sale total)/,
    [
      'The total has changed. Check it and the payment, then press again.',
      'Igiteranyo cyahindutse. Reba igiteranyo n’ubwishyu, wongere ukande.',
    ],
  ],
  [
    // What this tender has reserved itself is among the available.
    /^(.+): only (.+) is available after other tender commitments$/,
    [
      '{detail}: only {detail} available, besides what other tenders have reserved. If more than both is here, ask whoever keeps the stock to enter it.',
      '{detail}: mu bitabo hasigaye {detail} gusa, utabariyemo ibyagenewe andi masoko. Niba hari ibirenze byombi, saba ushinzwe ububiko kubyandika.',
    ],
  ],
  [
    /^(.+): only (.+) available after tender commitments$/,
    [
      '{detail}: only {detail} available, besides what tenders have reserved. If more than both is here, ask whoever keeps the stock to enter it.',
      '{detail}: mu bitabo hasigaye {detail} gusa, utabariyemo ibyagenewe amasoko. Niba hari ibirenze byombi, saba ushinzwe ububiko kubyandika.',
    ],
  ],
  [
    /^(.+): insufficient stock for this /,
    [
      '{detail}: the books have too little. If it is here, ask whoever keeps the stock to enter it.',
      '{detail}: ibyanditse mu bubiko ntibihagije. Niba gihari, saba ushinzwe ububiko kucyandika.',
    ],
  ],
  [
    /^(.+): only (.+) available; (.+) required to prepare /,
    [
      '{detail}: the books have only {detail}, and this takes {detail}. If more is here, ask whoever keeps the stock to enter it.',
      '{detail}: mu bitabo hasigaye {detail} gusa, kandi hakenewe {detail}. Niba hari ibirenze, saba ushinzwe ububiko kubyandika.',
    ],
  ],
  [
    /^(.+): only (.+) prepared .+ available/,
    [
      '{detail}: only {detail} left of what was recorded. If the kitchen has made more today, enter it under Control → Prepared menu closing.',
      '{detail}: hasigaye {detail} gusa ku byanditswe. Niba igikoni cyateguye ibindi uyu munsi, byandike muri Igenzura → Ibisigaye ku menu yateguwe.',
    ],
  ],
  [
    /^This item still has (.+) prepared unit\(s\) available today/,
    [
      'There are still {detail} prepared. Change the preparation method once they are sold, or on a morning without leftovers.',
      'Haracyari {detail} byateguwe. Hindura uburyo bwo gutegura bimaze kugurishwa, cyangwa mu gitondo nta bisigaye bihari.',
    ],
  ],
  [
    /^(.+): not enough prepared quantity/,
    [
      '{detail}: too little was recorded as made, or the books have too little of an ingredient. If the kitchen has made more today, enter it under Control → Prepared menu closing. If the ingredient is here, have it entered in stock.',
      '{detail}: ibyanditswe ko byateguwe ntibihagije, cyangwa hari ikikigize kidahagije mu bitabo. Niba igikoni cyateguye ibindi uyu munsi, byandike muri Igenzura → Ibisigaye ku menu yateguwe. Niba ikikigize gihari, saba ko cyandikwa muri stock.',
    ],
  ],
  [
    /^Customer credit is disabled by the Owner/,
    [
      'Debts are switched off. The owner switches on “Amadeni / Debts” in Settings → Shifts & cash control. Any other choice would count as paid.',
      'Amadeni arafunze. Nyir’ubucuruzi afungura “Amadeni” mu Igenamiterere → Shifts no kugenzura cash. Ubundi buryo bwose bwabyandika nk’ibyishyuwe.',
    ],
  ],
  [
    /^Insufficient cash or no open till/,
    [
      'Your till isn’t open, or by its records holds less than this. See Control → Cashier shifts: if money was put in, first record it there as “Cash in”.',
      'Till yawe ntifunguye, cyangwa ukurikije ibyanditswe irimo make kuri aya. Reba mu Igenzura → Shifts z’abagurisha: niba hari amafaranga yashyizwemo, banza uyandike aho nka “Cash yinjiye”.',
    ],
  ],
  [
    /^Choose (an already posted expense|a recorded supplier payment|a fully paid receipt) /,
    [
      'This was entered before the advance, so they can’t be linked. Don’t enter it again: an owner settles the advance by “Unused money actually returned” and “Cash outside a cashier till”.',
      'Ibi byanditswe mbere y’amafaranga yo guhaha, ntibishobora guhuzwa. Ntukongere kubyandika: nyir’ubucuruzi arangiza ayo mafaranga akoresheje “Ayasigaye yasubijwe” na “Cash itari muri till”.',
    ],
  ],
  [
    // Transport entered with the goods is a part of their cost, so an expense would count it twice.
    /^Receipt paid amount is already allocated$/,
    [
      'Advances cover no more of a delivery than its goods cost. If this one also paid transport that was entered with the delivery, enter no expense: an owner settles the rest by “Unused money actually returned” and “Cash outside a cashier till”.',
      'Amafaranga yo guhaha ntarenga igiciro cy’ibicuruzwa byakiriwe. Niba yanishyuye ubwikorezi bwanditswe hamwe na byo, ntubwandike nka dépense: nyir’ubucuruzi arangiza asigaye akoresheje “Ayasigaye yasubijwe” na “Cash itari muri till”.',
    ],
  ],
  [
    /^(.+): price override is not allowed for salespeople$/,
    [
      '{detail}: the owner sets this price. Ask the owner to enter it.',
      '{detail}: iki giciro gishyirwaho na nyir’ubucuruzi. Musabe acyandike.',
    ],
  ],
  [
    // With shared staff the owner is told as at a sign-in, whose own page has its words.
    /^(Owner approval credentials are invalid|Invalid username or password)$/,
    ['', 'Izina ryo kwinjira cyangwa ijambo ry’ibanga rya nyir’ubucuruzi si byo.'],
  ],
  [
    /^Too many sign-in attempts\. Try again in (.+) seconds\.$/,
    ['', signIn.tooManyAttempts[1].replace('{seconds}', '{detail}')],
  ],
  [/^Owner password is incorrect$/, ['', 'Ijambo ry’ibanga rya nyir’ubucuruzi si ryo.']],
  [
    // A new colleague's form says the first too.
    /^(Username is required|Owner approval is required for this price override)$/,
    [
      'The username or password is missing. A changed price and returned goods need the owner’s approval.',
      'Izina ryo kwinjira cyangwa ijambo ry’ibanga rirabura. Igiciro cyahinduwe n’ibigaruwe bikenera icyemezo cya nyir’ubucuruzi.',
    ],
  ],
  [
    /^Username may contain letters/,
    [
      'A username has no spaces, only letters, numbers and . _ @ + -',
      'Izina ryo kwinjira rigizwe n’inyuguti, imibare na . _ @ + - gusa, nta mwanya urimo.',
    ],
  ],
  [
    /^Connect this business before changing shared/,
    [
      'This computer isn’t connected to the Cloud. If it never was, empty “Owner email” and press “Reset password” again. Otherwise connect it first.',
      'Iyi mudasobwa ntihujwe na Cloud. Niba itarigeze ihuzwa, siba ibiri muri “Imeyili ya nyir’ubucuruzi”, wongere ukande “Hindura ijambo ry’ibanga”. Bitabaye ibyo, banza uyihuze.',
    ],
  ],
  [
    // An imported list names no products.
    /^(.+): linked stock item is unavailable$/,
    [
      '{detail}: no stock item is linked, or it is no longer in use. The Owner chooses the product under “Other actions”, “Requirements”, “Edit”. Then record the delivery again.',
      '{detail}: nta gicuruzwa cyo mu bubiko gihujwe, cyangwa ntikigikoreshwa. Nyir’ubucuruzi ahitamo igicuruzwa ahanditse “Ibindi bikorwa”, “Ibikenewe”, “Hindura”. Hanyuma wongere wandike itangwa.',
    ],
  ],
  [/^Insufficient stock\. Available: (.+)$/, ['', 'Ibiri mu bubiko ntibihagije. Hari {detail}.']],
  [
    /^(.+) is counted in (?:.+, and )?(.+)\. Enter the quantity and the price in /,
    ['', '{detail}: {detail}. Andika ingano n’igiciro mu gipimo fatizo cya stock.'],
  ],
  [
    /^(Warehouse delivery requires an existing mapped goods product|PO unit must match an active retail inventory base unit)$/,
    [
      'No stock can leave for this line. If its product is archived, reactivate it. Otherwise it has none that is counted in its unit, and none can be chosen any more. Enter the goods in a new “Direct customer PO”, with their product and another reference. Then the Owner sets this line’s quantity to what was delivered of it, or 0, under “Owner: amend PO terms”.',
      'Nta stock ishobora gusohokera uyu murongo. Niba igicuruzwa cyawo cyabitswe hanze, gisubizeho. Bitabaye ibyo, nta gicuruzwa kibarwa mu gipimo cyawo ufite, kandi nta kigishobora guhitwamo. Andika ibicuruzwa muri “Komande iturutse ku mukiriya” nshya, uhitemo igicuruzwa cyabyo n’indi nimero. Hanyuma nyir’ubucuruzi ashyire ingano y’uyu murongo ku yatanzwe, cyangwa 0, ahanditse “Nyir’ubucuruzi: vugurura komande”.',
    ],
  ],
  [
    /^This item .+ Archive it instead\.$/,
    ['', 'Iki gicuruzwa gifite amateka, ntigisibwa. Hitamo “Bika hanze y’ibikoreshwa”.'],
  ],
  [
    /^Remove this ingredient from active menu recipes before archiving it$/,
    ['', 'Banza ukure iyi ingredient muri recipe za menu zikora, ubone kuyibika hanze y’ibikoreshwa.'],
  ],
  [
    /^(.+) recipe quantity must be a whole number for (.+)$/,
    [
      '{detail} ({detail}): recipes take whole ones only. Under Inventory, empty its barcode and archive it. Then add it anew with its stock, in litre, ml, kg or g.',
      '{detail} ({detail}): recipe zifata ibyuzuye gusa. Mu Bubiko, siba barcode yacyo, ukibike hanze y’ibikoreshwa. Hanyuma ucyongere bundi bushya hamwe na stock yacyo, muri litre, ml, kg cyangwa g.',
    ],
  ],
  [
    /^Unit cannot be changed after this item has business history$/,
    [
      'This item has stock or a history, so its unit stays. Choose the old unit again, empty the barcode and save. Then archive the item, and add it anew with its stock in the right unit.',
      'Iki gicuruzwa gifite stock cyangwa amateka, igipimo cyacyo ntigihinduka. Subizaho igipimo cya mbere, usibe barcode, ubike. Hanyuma ukibike hanze y’ibikoreshwa, ucyongere bundi bushya hamwe na stock yacyo mu gipimo gikwiye.',
    ],
  ],
  [/^SKU or barcode already exists$/, ['', 'Iyo SKU cyangwa barcode isanzwe ku kindi gicuruzwa.']],
  [
    /^That tax group already exists/,
    ['', 'Iryo tsinda ry’umusoro risanzweho. Niba ushaka kurihindura, rihitemo ku rutonde rw’amatsinda.'],
  ],
  [/^That username already exists$/, ['', 'Iryo zina ryo kwinjira risanzweho. Hitamo irindi.']],
  [
    /^Sale not found$/,
    [
      'Sale not found. Type its whole number. Without the receipt, an owner finds it under Sales.',
      'Iryo gurisha ntiryabonetse. Andika nimero yaryo yose. Niba nta nyemezabuguzi ihari, nyir’ubucuruzi ayisanga mu Byagurishijwe.',
    ],
  ],
  [
    /^Counted stock is already equal/,
    [
      'The count agrees with the books: there is nothing to correct.',
      'Ibyabaruwe bihuye n’ibyanditse: nta cyo gukosora gihari.',
    ],
  ],
  [
    /^Complete all tender deliveries before closing$/,
    [
      'Not everything is delivered. If the buyer takes no more, press “Release reservations” (if shown), then set the quantity to what was delivered under “Other actions”, “Requirements”, “Edit”. If that is nothing, leave the tender open. If nothing at all was delivered, press “Cancel tender”.',
      'Ntabwo byose byatanzwe. Niba umuguzi atagishaka ibisigaye, kanda “Rekura stock yabikiwe isoko” (niba ihari), hanyuma ushyire ingano ku yatanzwe muri “Ibindi bikorwa”, “Ibikenewe”, “Hindura”. Niba kuri uwo murongo nta cyatanzwe, isoko rireke rifunguye. Niba ku isoko ryose nta na kimwe cyatanzwe, kanda “Hagarika isoko”.',
    ],
  ],
  [
    /^Collect or settle the outstanding tender balance before closing$/,
    [
      'Something is still to be paid or refunded. Credit what was invoiced but not delivered. If the buyer kept back tax, record that as a payment by “Other” instead.',
      'Haracyari amafaranga agomba kwishyurwa cyangwa gusubizwa. Ibyakorewe fagitire ariko bitatanzwe, bikorere inyandiko igabanya umwenda. Niba umuguzi yafatiriye umusoro, wo wandike nk’ubwishyu bwa “Ubundi”.',
    ],
  ],
  [
    /^(Warehouse proof replay has different content|Acceptance proof line is already assigned|Acceptance replay has different content)/,
    [
      'A delivery is already recorded with this document and line. If it isn’t this one, enter another “Document line number”: 2, 3 and so on.',
      'Hari itangwa ryamaze kwandikwa kuri iyi nyandiko n’uyu murongo. Niba atari iri, andika undi “Umurongo ku nyandiko”: 2, 3, gutyo gutyo.',
    ],
  ],
  [
    // In this order: while stock is reserved for the rest, the quantity can't be changed.
    /^(.+): delivery exceeds remaining quantity$/,
    [
      '{detail}: the tender has less left to deliver. If the buyer has ordered more, record only what is left. Then the owner raises the quantity under “Other actions”, “Requirements”, “Edit”, for the rest.',
      '{detail}: ku isoko hasigaye make kuri aya. Niba umuguzi yatumije ibirenzeho, andika gusa ibisigaye. Hanyuma nyir’ubucuruzi yongere ingano muri “Ibindi bikorwa”, “Ibikenewe”, “Hindura”, kugira ngo n’ibindi byandikwe.',
    ],
  ],
  [
    // A tender's or quotation's own goods in a direct order would be billed twice.
    /^(Warehouse delivery exceeds PO remaining quantity|Acceptance exceeds Customer PO remaining quantity)$/,
    [
      'That is more than is left. Record only what is left here. What the customer takes beyond it needs a new customer PO with another reference, which the Owner can enter: from the same tender or quotation while that has some left, otherwise a “Direct customer PO”. Goods that replace returned ones belong under “Returns, quarantine & replacements”.',
      'Ibyo biruta ibisigaye. Andika hano ibisigaye gusa. Ibyo umukiriya atwaye birenzeho bikenera komande nshya ifite indi nimero, yandikwa na nyir’ubucuruzi: ikomoka kuri iryo soko cyangwa iyo devis niba hakiri ibisigaye, bitabaye ibyo ikaba “Komande iturutse ku mukiriya”. Ibisimbura ibyasubijwe byandikwa muri “Ibyasubijwe, ibyashyizwe ukwabyo n’ibisimbura”.',
    ],
  ],
  [
    /^Amendment quantity must be a reviewed reduction/,
    [
      'A customer PO can only be made smaller. What the customer orders on top needs a new one with another reference.',
      'Komande y’umukiriya ishobora kugabanywa gusa. Ibyo yongeyeho bikenera komande nshya ifite indi nimero.',
    ],
  ],
  [
    /^Ordered quantity exceeds the remaining accepted Devis line quantity/,
    [
      'That is more than this quotation has left. First look through the list of customer POs: this order may be there already. If it isn’t, enter only what is left. What the customer orders beyond the quotation needs a “Direct customer PO” with another reference.',
      'Ibyo biruta ibisigaye kuri iyi devis. Banza urebe ku rutonde rwa komande z’abakiriya: iyi komande ishobora kuba yaramaze kwandikwa. Niba itarimo, andika ibisigaye gusa. Ibyo umukiriya atumije birenze devis bikenera “Komande iturutse ku mukiriya” ifite indi nimero.',
    ],
  ],
  [
    // A wrong price is mended by cancelling the order and capturing it anew.
    /^Customer PO reference already exists for this customer$/,
    [
      'Customer PO reference already exists for this customer. If that order was cancelled, or isn’t this one, add “/2” to the reference, then “/3” and so on.',
      'Uyu mukiriya asanzwe afite komande ifite iyi nimero. Niba yarahagaritswe, cyangwa atari iyi, yongereho “/2”, “/3”, gutyo gutyo.',
    ],
  ],
  [
    /^Tender customer does not match Customer PO$/,
    [
      'This tender is for another buyer. Choose the customer whose name is the tender’s “Procuring entity”. If there is none, enter one of that name in a quotation.',
      'Iri soko ni iry’undi muguzi. Hitamo umukiriya ufite izina riri ku isoko ahanditse “Urwego rutanga isoko”. Niba adahari, mwandike muri devis ukoresheje iryo zina.',
    ],
  ],
  [
    /^This reference is already recorded$/,
    [
      'An entry with this reference exists already. If it isn’t this one, add “/2” to the reference, then “/3” and so on.',
      'Hari ibyanditswe bisanzwe bifite iyi nimero. Niba atari ibi, yongereho “/2”, “/3”, gutyo gutyo.',
    ],
  ],
  [
    /^Insufficient free warehouse stock after Tender reservations$/,
    [
      'The books hold too little of this, or a tender has reserved it. First record what you have just bought under Control → Supplier deliveries. The other route is only for goods that never came to you.',
      'Ibyanditswe muri stock ntibihagije, cyangwa byabikiwe isoko. Banza wandike ibyo umaze kugura mu Igenzura → Ibyazanywe na suppliers. Ubundi buryo ni ubw’ibicuruzwa bitigeze bigera iwawe gusa.',
    ],
  ],
  [
    /^(This PO has operational delivery, invoice or posted sale records|Invoiced quantities are frozen)/,
    [
      'Part of this PO has been delivered, invoiced or sold. Just leave the rest that the customer no longer wants: it isn’t invoiced. Take back or credit only what came back, was sold but not taken, or was invoiced or taken from stock wrongly.',
      'Hari ibyamaze gutangwa, gukorerwa fagitire cyangwa kugurishwa kuri iyi komande. Ibisigaye umukiriya atagishaka bireke uko biri: ntibikorerwa fagitire. Ibyasubijwe cyangwa ikosora rya fagitire byandikwa gusa ku byagarutse, ibyagurishijwe ntibitwarwe, cyangwa ibyakorewe fagitire nabi cyangwa byavanywe muri stock nabi.',
    ],
  ],
  [
    /^This backup belongs to a different Quillmart/,
    [
      'This backup can’t be restored here. If it is of another business on this computer, restore it there. If that business was ever connected to the Cloud, contact Velkor support. Otherwise, take a photo of these steps: close Orvanta, rename the folder %APPDATA%\\Quillmart, and make a new one of that name. Show file name extensions, copy the backup there as quillmart.db, and start Orvanta. What was entered here stays in the renamed folder.',
      'Iyi backup ntishobora kugarurwa hano. Niba ari iy’ubundi bucuruzi bwo kuri iyi mudasobwa, yigarurire muri bwo. Niba ubwo bucuruzi bwarigeze buhuzwa na Cloud, menyesha support ya Velkor. Bitabaye ibyo, fotora izi ntambwe: funga Orvanta, uhindure izina rya folder %APPDATA%\\Quillmart, ukore indi ifite iryo zina. Garagaza “File name extensions”, ukopororeremo iyi backup, uyite quillmart.db, ufungure Orvanta. Ibyanditswe hano biguma muri folder wahinduriye izina.',
    ],
  ],
  [
    /^Encrypted backup is too large for email/,
    [
      'The business has grown too large for mailed backups. Where it is connected to the Cloud, use Business Continuity. Otherwise press “Create backup” each week, and copy the newest file of “Quillmart Backups”, among your documents, to a USB stick.',
      'Amakuru y’ubucuruzi yabaye menshi, backup ntikoherezwa kuri email. Niba ubucuruzi buhujwe na Cloud, koresha Business Continuity. Bitabaye ibyo, buri cyumweru kanda “Kora backup”, ukoporore dosiye iheruka yo muri “Quillmart Backups”, mu nyandiko zawe (Documents), uyishyire kuri USB.',
    ],
  ],
  [
    /^Another program is using the business database/,
    [
      'Another window of Orvanta is open, or another program uses its data. Close it and try again.',
      'Hari irindi dirishya rya Orvanta rifunguye, cyangwa indi porogaramu ikoresha amakuru yayo. Rifunge wongere ugerageze.',
    ],
  ],
  [
    // With the code alone: what follows it fills the screen.
    /^SMTP rejected request: (535(?: \d\.\d+\.\d+)?)/,
    [
      'The mailbox refuses its password. Ask whoever set up the mail for a new setup file, and choose it at the end of “Configure”. ({detail})',
      'Email yohereza yanze ijambo ry’ibanga ryayo. Saba uwayishyizeho dosiye nshya ya setup, uyihitemo hasi muri “Hindura”. ({detail})',
    ],
  ],
  [
    // Node's own words for a line that is down.
    /^((?:getaddrinfo E|connect E|read E|write E|SMTP connection |Client network socket disconnected).*)/,
    [
      'The server couldn’t be reached. Check the internet and try again. ({detail})',
      'Seriveri ntiyabonetse. Reba internet wongere ugerageze. ({detail})',
    ],
  ],
]

/**
 * Gives the pair of texts for a refusal, English first, or undefined where no pattern knows it, so
 * a caller needs words of its own for that case. For example "Rice: only 4 available; 6 required
 * to prepare Pilau" yields the groups "Rice", "4" and "6", and the English becomes "Rice: the
 * books have only 4, and this takes 6.", followed by what to do about it. Nothing is kept between
 * calls, and the table isn't changed by them.
 */
export function adviceFor(message: string): Bilingual | undefined {
  // The first match wins, so a broad pattern placed above a narrower one would take its messages.
  // Capitals count, and `^` and `$` mean the start and end of the whole message: a full stop added
  // after "SKU or barcode already exists" is enough to miss that entry. The patterns must stay
  // without the flags `g` and `y`. With either, this test would leave its position behind in the
  // shared pattern, the later search would go on from there and find nothing, and each `{detail}`
  // would come out blank.
  const known = advice.find(([words]) => words.test(message))
  // An unknown refusal is told apart from one that is known but has no English advice: the first
  // gives undefined, the second still gives a pair, with the message itself as its English half.
  if (!known) return undefined
  // The pattern is taken along with the texts, since the test above has told only that it fits,
  // not what its groups hold.
  const [words, [english, kinyarwanda]] = known
  // Fills one text from the message. It is called once for each language, and each call searches
  // the message again, because filling uses up the list of details. With one list for both, the
  // English text would empty it and the Kinyarwanda one would get blanks where the names and
  // figures belong.
  const told = (text: string) => {
    // The whole match comes first in the result and is cut off, so what remains are the groups in
    // the order of their opening brackets. Brackets that only hold alternatives count too, as in
    // "Open (a cashier shift|your own till) before": harmless while the text has no placeholder,
    // but a `{detail}` added there would print those words. Where brackets shouldn't count they
    // are written `(?:`, as in the mailbox refusal: "SMTP rejected request: 535 5.7.8 Bad
    // credentials" gives the single detail "535 5.7.8".
    const details = words.exec(message)?.slice(1) ?? []
    // Each placeholder takes the next detail from the front, so both languages must name them in
    // the order of the groups: a translation that puts the quantity before the product would show
    // them swapped. Details left over are ignored, and a placeholder without one, or whose group
    // took no part in the match, becomes empty. The replacement is a function because in a plain
    // string a `$&` or `$$` within a product's name would be read as an instruction. What is
    // filled in isn't searched again, so a name that itself contains "{detail}" stays as it is.
    return text.replaceAll('{detail}', () => details.shift() ?? '')
  }
  // Only the English half falls back on the message. For "Insufficient stock. Available: 3" the
  // English text is empty, so the message is returned unchanged, while the Kinyarwanda half reads
  // "Ibiri mu bubiko ntibihagije. Hari 3." An entry must therefore have its Kinyarwanda text: an
  // empty one would be handed on as empty. The fallback is the whole message, including whatever
  // stood before or after the part that the pattern matched.
  return [told(english) || message, told(kinyarwanda)]
}
