/*
 * Supplies the words of each insight in two languages, English first and Kinyarwanda second, and
 * at the same time defines which types of insight exist. A rule names a type and gives its
 * figures; insightOf looks the type up in the table, picks the language and puts the figures into
 * the text. Types that differ in little more than urgency draw their common parts from shared
 * blocks. Nothing is computed or formatted here, so the figures must arrive ready to be read, with
 * their currency where they need one.
 */
import type { TextPair } from '../format.ts'

/** What an insight of one type says. A name in angle brackets stands for a figure of the finding. */
export interface Wording {
  /**
   * The names in angle brackets must match the keys that the rule puts into shown, letter for
   * letter. The replacement accepts lower-case letters and spaces: <previous cost> works, while a
   * name with a capital or a digit would stay in the text as it is. A name that fits the pattern
   * but has no value is printed as 'undefined'.
   */
  readonly title: TextPair
  /**
   * The text used unless the finding asks for the other one. Whether a percent sign belongs here
   * depends on how the rule formats the figure: margins and the refund ratio come from oneDecimal
   * and have the sign in the text, while <growth> and <change> come from percent and stand without
   * it.
   */
  readonly summary: TextPair
  /**
   * Taken when the finding sets otherwise. A type without this text shows its normal summary even
   * then, so a rule may set the flag for several types without checking which of them has two.
   * Both texts are filled from the same figures, so shown must cover the names in either.
   */
  readonly otherSummary?: TextPair
  /**
   * Goes through the same replacement as the title, though the present texts carry no figures.
   * They give the general reason why a finding of this type matters, so they must hold true for
   * every finding of the type, whatever its numbers.
   */
  readonly why: TextPair
  /**
   * Kept in this order and shown whatever the confidence of the finding. They say what the figures
   * can't prove, so a rule that starts to read other data may need its limits reworded here as
   * well.
   */
  readonly limitations: readonly TextPair[]
  /**
   * The first one has a special part: pulseItem shows it alone as the action of the short form.
   * All actions of an insight lead to the one workflow that its finding names, so an action that
   * belongs on another page does not fit in the same list. With an empty list the short form has
   * an empty action, and mostUrgent no longer counts the insight as stock.
   */
  readonly actions: readonly TextPair[]
}

/**
 * Derived from the table, so a new entry is at once a valid type, and removing one makes the rules
 * that still name it fail to compile. The key is also the first part of every insight id: renaming
 * it gives the same finding a new id.
 */
export type InsightType = keyof typeof wordings

/**
 * The common part of all three stock types that stockFinding can choose. It has no title, summary
 * or reason, so each type must add them. The constant assertion keeps every pair a tuple of two
 * texts; without it TypeScript would infer plain string arrays of any length. Review comes before
 * reorder on purpose of the short form, which shows the first action.
 */
const stockAlert = {
  limitations: [
    [
      'Recent usage may not represent future demand; confirm the physical count before ordering.',
      'Ikoreshwa rya vuba rishobora kutagaragaza neza ibizakenerwa; banza wemeze ibiriho mbere yo gutumiza.',
    ],
  ],
  actions: [
    ['Review stock', 'Suzuma stock'],
    ['Prepare reorder', 'Tegura ibyo kongera gutumiza'],
  ],
} as const

/**
 * For goods that are finished or soon will be. With 12 pcs in stock and a cover of 6 days the
 * first summary speaks of about 6 days. With no known cover, or one above 14 days, the second
 * names the threshold instead, since a number of days would be missing or would not explain the
 * alert. Negative stock does not use this block: a remaining quantity below zero would make no
 * sense to the reader.
 */
const runningOut = {
  ...stockAlert,
  summary: [
    '<stock> <unit> remain; recent usage suggests about <cover> day(s) of cover.',
    '<stock> <unit> zisigaye; ikoreshwa rya vuba rigaragaza hafi iminsi <cover>.',
  ],
  otherSummary: [
    '<stock> <unit> remain; the configured reorder threshold is <threshold>.',
    '<stock> <unit> zisigaye; igipimo cyo kongera stock ni <threshold>.',
  ],
  why: [
    'Low availability can interrupt a sale if demand continues.',
    'Stock nke ishobora guhagarika igurishwa niba abakiriya bakomeje kuyikeneye.',
  ],
} as const

/**
 * Shared by the two types between which the receivables rule chooses, so that reason, limits and
 * action stay the same when a debt becomes overdue. Titles and summaries are left to the entries,
 * because the number of overdue accounts appears in one of them alone. The rule supplies that
 * number for both, and a figure without a place in the text is simply not shown.
 */
const owedToUs = {
  why: [
    'Recorded sales are not the same as cash collected, so unpaid balances can pressure working cash.',
    'Ibyagurishijwe byanditswe si kimwe n’amafaranga yakiriwe; imyenda itishyuwe ishobora kugabanya amafaranga akoreshwa mu bucuruzi.',
  ],
  limitations: [
    [
      'Only credit and collections recorded in Quillmart are included.',
      'Harimo gusa imyenda n’ubwishyu byanditswe muri Quillmart.',
    ],
  ],
  actions: [['Open receivables', 'Fungura amadeni y’abakiriya']],
} as const

/**
 * The counterpart for debts to suppliers, used by both types of the payables rule. In the overdue
 * summary the amount covers all open balances, not just the late ones: with 2 overdue accounts and
 * 90,000 outstanding, part of the 90,000 may not be due yet. The text says 'in all' for this
 * reason, and a new wording should keep that distinction.
 */
const owedByUs = {
  why: [
    'Unresolved supplier balances can constrain the next replenishment cycle.',
    'Imyenda ya suppliers itarakemuka ishobora kubangamira kongera stock ubutaha.',
  ],
  limitations: [
    [
      'Only supplier obligations and payments recorded in Quillmart are included.',
      'Harimo gusa amadeni n’ubwishyu bwa suppliers byanditswe muri Quillmart.',
    ],
  ],
  actions: [['Open supplier payables', 'Fungura amadeni ya suppliers']],
} as const

/**
 * The check with satisfies tests every entry against Wording yet keeps the exact keys, from which
 * InsightType is made; a plain Record annotation would widen them to string. It does not compare
 * the names in angle brackets with the figures of a rule, so the two must be changed together, in
 * both languages. Where an entry spreads a shared block, its own fields come after the spread and
 * would win over fields of the same name. Similar names can differ in kind: <overdue count> is a
 * number of accounts, <overdue> an amount of money.
 */
export const wordings = {
  negative_stock: {
    ...stockAlert,
    title: ['<product>: negative stock', '<product>: stock iri munsi ya zero'],
    summary: ['Recorded stock is <stock> <unit>.', 'Stock yanditswe ni <stock> <unit>.'],
    why: [
      'Negative stock usually means recorded movements and the physical count no longer agree.',
      'Stock iri munsi ya zero akenshi bivuze ko movements zanditswe n’ibarura ry’ibiriho bitagihura.',
    ],
  },
  finished_stock: {
    ...runningOut,
    title: ['<product>: out of stock', '<product>: yarashize'],
  },
  stock_cover: {
    ...runningOut,
    title: ['<product>: stock may run low soon', '<product>: stock ishobora gushira vuba'],
  },
  slow_mover: {
    title: ['Slow mover: <product>', 'Igicuruzwa kiri kugenda buhoro: <product>'],
    summary: [
      '<stock> <unit> remain and only <sold> sold in the last 28 days.',
      '<stock> <unit> zisigaye kandi <sold> gusa ni zo zagurishijwe mu minsi 28 ishize.',
    ],
    why: [
      'Stock that moves slowly can tie up working capital and shelf space.',
      'Stock igenda buhoro ishobora gufunga amafaranga akoreshwa mu bucuruzi n’umwanya wo kubikamo.',
    ],
    limitations: [
      [
        'A slow period can be seasonal or intentional; Quillmart does not know future demand from this signal alone.',
        'Igihe igicuruzwa kitagurwa cyane gishobora guterwa n’ibihe cyangwa gahunda ya business; iki kimenyetso cyonyine ntikimenya ibyo abakiriya bazakenera.',
      ],
    ],
    actions: [['Review stock and purchasing', 'Suzuma stock n’ibyo gutumiza']],
  },
  supplier_price_increase: {
    title: ['Purchase cost increased: <product>', 'Igiciro cyo kugura cyazamutse: <product>'],
    summary: [
      'Recorded purchase cost moved from <previous cost> to <current cost> (<change>).',
      'Igiciro cyo kugura cyanditswe cyavuye kuri <previous cost> kigera kuri <current cost> (<change>).',
    ],
    why: [
      'A sustained purchase-cost increase can reduce margin unless selling price, supplier choice or product mix changes.',
      'Izamuka rikomeje ry’igiciro cyo kugura rishobora kugabanya inyungu keretse igiciro cyo kugurisha, supplier cyangwa product mix bihindutse.',
    ],
    limitations: [
      [
        'This uses recorded receipt cost history and does not prove the supplier will charge the same price on the next order.',
        'Ibi bikoresha amateka y’ibiciro byanditswe igihe stock yakirwaga kandi ntibihamya igiciro supplier azatanga ubutaha.',
      ],
    ],
    actions: [['Review supplier and margin', 'Suzuma supplier n’inyungu']],
  },
  cash_flow_pressure: {
    title: ['Recorded cash-flow pressure', 'Hari igitutu ku mafaranga yinjira n’asohoka'],
    summary: [
      'Recorded operational outflows are <outflows> versus <inflows> of recorded inflows in this period.',
      'Amafaranga yanditswe yasohotse mu mikorere ni <outflows> ugereranyije na <inflows> yinjiye muri iki gihe.',
    ],
    why: [
      'When recorded operational outflows exceed recorded inflows, near-term purchasing and supplier payments may need closer attention.',
      'Iyo amafaranga yanditswe asohoka arenze ayinjira, gutumiza stock no kwishyura suppliers bishobora gukenera kwitabwaho cyane.',
    ],
    limitations: [
      [
        'This is not a bank balance or full cash-flow statement. Unrecorded owner funding, withdrawals, bank movements and timing differences are excluded.',
        'Ibi si balance ya banki cyangwa cash-flow statement yuzuye. Amafaranga ya nyir’ubucuruzi atanditswe, withdrawals, bank movements n’itandukaniro ry’igihe ntibirimo.',
      ],
    ],
    actions: [['Review cash, expenses and payables', 'Suzuma cash, expenses n’amadeni ya suppliers']],
  },
  cash_variance: {
    title: ['Cash variance needs review', 'Itandukaniro ry’amafaranga rikeneye gusuzumwa'],
    summary: [
      'Recorded cash variance is <variance> against a tolerance of <tolerance>.',
      'Itandukaniro ry’amafaranga ryanditswe ni <variance> mu gihe igipimo cyemewe ari <tolerance>.',
    ],
    why: [
      'A variance means counted cash and the expected cash position do not reconcile within the configured tolerance.',
      'Itandukaniro rivuga ko amafaranga yabazwe n’ayari ategerejwe adahuye mu gipimo cyemewe.',
    ],
    limitations: [
      [
        'This identifies a reconciliation exception, not its cause.',
        'Ibi bigaragaza ikibazo cyo guhuza imibare, ntibigaragaza icyagiteye.',
      ],
    ],
    actions: [['Review shifts and cash movements', 'Suzuma shifts n’imigendekere y’amafaranga']],
  },
  overdue_receivables: {
    ...owedToUs,
    title: ['Customer credit is overdue', 'Hari imyenda y’abakiriya yarengeje igihe'],
    summary: [
      '<overdue count> overdue account(s); <outstanding> remains outstanding in all.',
      '<overdue count> madeni yarengeje igihe; amadeni yose hamwe ni <outstanding>.',
    ],
  },
  receivables: {
    ...owedToUs,
    title: ['Customer credit remains outstanding', 'Hari imyenda y’abakiriya itarishyurwa'],
    summary: ['<outstanding> remains outstanding.', 'Haracyasigaye <outstanding> y’imyenda y’abakiriya.'],
  },
  customer_multi_debt: {
    title: ['<customer>: multiple unpaid sales', '<customer>: amadeni menshi atarishyurwa'],
    summary: [
      '<customer> owes <outstanding> across <open debts> sales; <overdue> is overdue. Prioritize a collection conversation before extending more credit.',
      '<customer> afite umwenda wa <outstanding> mu magurisha <open debts>; <overdue> yarengeje igihe. Muganirize ku kwishyura mbere yo kongera ideni.',
    ],
    why: [
      'Several unpaid transactions expose the business to collection risk; a fresh payment reduces the receivable rather than adding sales revenue.',
      'Amadeni menshi atishyuwe ateza ikibazo cyo kwishyuza; kwishyura bigabanya umwenda ntibyongera igurisha.',
    ],
    limitations: [
      [
        'Workstation-local POS credit. Other devices and separately invoiced Customer POs are not included until synchronization and account-linking are verified.',
        'Ni amadeni ya POS y’iyi mudasobwa. Ibindi bikoresho na Customer PO ntibirimo kugeza ihuzwa ryemejwe.',
      ],
    ],
    actions: [['Review customer account', 'Reba konti y’umukiriya']],
  },
  overdue_payables: {
    ...owedByUs,
    title: ['Supplier payments are overdue', 'Hari amadeni ya suppliers yarengeje igihe'],
    summary: [
      '<overdue count> overdue payable(s); <outstanding> remains outstanding in all.',
      '<overdue count> madeni yarengeje igihe; amadeni yose hamwe ni <outstanding>.',
    ],
  },
  payables: {
    ...owedByUs,
    title: ['Supplier payables remain outstanding', 'Hari amadeni ya suppliers atarishyurwa'],
    summary: ['<outstanding> remains outstanding.', 'Haracyasigaye <outstanding> y’amadeni ya suppliers.'],
  },
  expense_spike: {
    title: ['<category> expense increased <growth>', 'Amafaranga ya <category> yazamutse <growth>'],
    summary: [
      '<amount> this period versus <previous amount> in the comparable period.',
      '<amount> muri iki gihe ugereranyije na <previous amount> mu gihe cyabanje.',
    ],
    why: [
      'A material expense increase can reduce operating cash and profit even when sales are stable.',
      'Izamuka rikomeye ry’amafaranga y’imikorere rishobora kugabanya cash n’inyungu nubwo igurishwa ritahindutse cyane.',
    ],
    limitations: [
      [
        'The increase may be planned or seasonal; the calculation does not determine the cause.',
        'Izamuka rishobora kuba ryari riteganyijwe cyangwa rishingiye ku gihe; imibare ntigaragaza icyabiteye.',
      ],
    ],
    actions: [['Review expenses', 'Suzuma amafaranga y’imikorere']],
  },
  margin_drift: {
    title: ['Gross margin has declined', 'Igipimo cy’inyungu cyaragabanutse'],
    summary: [
      'Gross margin is <current margin>% versus <previous margin>% in the comparable period.',
      'Igipimo cy’inyungu ni <current margin>% ugereranyije na <previous margin>% mu gihe cyabanje.',
    ],
    why: [
      'Falling margin can reflect purchase-cost pressure, lower selling prices, discounts, returns or product-mix changes.',
      'Kugabanuka kw’inyungu gushobora guterwa n’ibiciro byo kugura, ibiciro byo kugurisha, discounts, returns cyangwa ubwoko bw’ibicuruzwa byagurishijwe.',
    ],
    limitations: [
      [
        'This comparison identifies movement in margin, not a single root cause.',
        'Iri gereranya rigaragaza ihinduka ry’inyungu, ntirigaragaza impamvu imwe yonyine.',
      ],
    ],
    actions: [['Review prices and costs', 'Suzuma ibiciro byo kugurisha no kugura']],
  },
  refund_pressure: {
    title: ['Refund activity needs review', 'Amafaranga yasubijwe akeneye gusuzumwa'],
    summary: [
      'Refunds are <ratio>% of gross sales in this period.',
      'Amafaranga yasubijwe angana na <ratio>% by’igurishwa mbere yo gukuramo refunds muri iki gihe.',
    ],
    why: [
      'Refunds reduce the period result and can reveal product, process or expectation issues worth checking.',
      'Refunds zigabanya igisubizo cy’igihe kandi zishobora kwerekana ikibazo ku gicuruzwa, process cyangwa ibyo umukiriya yari yiteze.',
    ],
    limitations: [
      [
        'Refund volume alone does not prove staff misconduct or product failure.',
        'Umubare wa refunds wonyine ntushyira mu gihamya ikosa ry’umukozi cyangwa igicuruzwa.',
      ],
    ],
    actions: [['Review returns', 'Suzuma returns']],
  },
  recorded_stock_loss: {
    title: ['Recorded stock loss needs attention', 'Stock yanditswe nk’iyangiritse cyangwa yabuze ikeneye kwitabwaho'],
    summary: [
      '<loss value> of damage/loss/expiry was recorded in this period.',
      '<loss value> byanditswe nk’ibyangiritse, ibyabuze cyangwa byarengeje igihe muri iki gihe.',
    ],
    why: [
      'Recorded stock loss reduces usable inventory and margin.',
      'Stock yangiritse cyangwa yabuze igabanya ibicuruzwa bishobora kugurishwa n’inyungu.',
    ],
    limitations: [
      [
        'This reports recorded movements only and is not evidence of theft.',
        'Ibi bigaragaza movements zanditswe gusa kandi si gihamya y’ubujura.',
      ],
    ],
    actions: [['Review stock movements', 'Suzuma movements za stock']],
  },
  sales_growth: {
    title: ['Sales are up <growth>', 'Igurishwa ryazamutse <growth>'],
    summary: [
      '<net sales> versus <previous net sales> in the comparable period.',
      '<net sales> ugereranyije na <previous net sales> mu gihe cyabanje.',
    ],
    why: [
      'Sustained growth can create stock and working-capital pressure if availability is not protected.',
      'Izamuka rikomeje rishobora kongera igitutu kuri stock na working capital niba ibicuruzwa bitaboneka neza.',
    ],
    limitations: [
      [
        'Calendar effects, missing entries and one-off sales can influence the comparison.',
        'Iminsi y’akazi, ibitaranditswe n’igurisha rimwe rinini bishobora guhindura iri gereranya.',
      ],
    ],
    actions: [['Protect fast-moving stock', 'Rinda stock y’ibikunze kugurwa']],
  },
  fast_mover: {
    title: ['Fast mover: <product>', 'Igicuruzwa kiri kugenda cyane: <product>'],
    summary: ['<quantity> sold for <revenue>.', '<quantity> byagurishijwe ku gaciro ka <revenue>.'],
    why: [
      'The leading product contributes materially to current sales and deserves availability attention.',
      'Igicuruzwa kiyoboye gifite uruhare rukomeye mu igurishwa kandi gikwiye kuboneka neza.',
    ],
    limitations: [
      [
        'Revenue rank does not necessarily equal profit rank.',
        'Kuyobora mu gaciro k’igurishwa ntibivuze byanze bikunze kuyobora mu nyungu.',
      ],
    ],
    actions: [['Review availability', 'Suzuma niba stock ihagije']],
  },
  physical_stock_observation: {
    title: [
      '<product>: physical count differs from records',
      '<product>: ibarura ry’ibiriho ritandukanye n’ibyanditswe',
    ],
    summary: [
      'Records showed <recorded> <unit> at capture; the confirmed observation found <observed>. <difference> <unit> are unexplained.',
      'Ibyanditswe byagaragazaga <recorded> <unit> igihe ifoto yafashwe; ibarura ryemejwe ryabonye <observed>. Hari <difference> <unit> bitarasobanuka.',
    ],
    otherSummary: [
      'Records showed <recorded> <unit> at capture; the confirmed observation found <observed>. The observation is <difference> <unit> higher.',
      'Ibyanditswe byagaragazaga <recorded> <unit> igihe ifoto yafashwe; ibarura ryemejwe ryabonye <observed>. Ibarura riruta ibyanditsweho <difference> <unit>.',
    ],
    why: [
      'A confirmed physical observation and the recorded quantity did not agree at the same capture point. Recount before posting a correction.',
      'Ibarura ryemejwe ry’ibiriho n’umubare wari wanditswe ntibyahuye ku gihe kimwe. Ongera ubare mbere yo gukora correction.',
    ],
    limitations: [
      [
        'The observation does not prove loss, theft, receiving error or any other cause.',
        'Iri barura ntirihamya ko hari ibyabuze, ubujura, ikibazo cyo kwakira stock cyangwa indi mpamvu.',
      ],
      [
        'Stock may have changed after the capture time; verify current physical stock before acting.',
        'Stock ishobora kuba yarahindutse nyuma y’igihe ifoto yafatiwe; banza wemeze ibiriho ubu mbere yo kugira icyo uhindura.',
      ],
    ],
    actions: [['Recount and review stock', 'Ongera ubare kandi usuzume stock']],
  },
} satisfies Record<string, Wording>
