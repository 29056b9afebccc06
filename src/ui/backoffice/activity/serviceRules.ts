/** What left the computer by itself: notices and backups. */
import { auditActionLabel, humanizeCode, maskEmail } from '../../kit/format/words.ts'
import { type Rule, textOf } from './reading.ts'

/**
 * The recipient's address passes through `maskEmail` before it is used, so neither the summary nor
 * the row gets the full one. The tone is set because an entry would otherwise count as a success.
 */
const noticeSent: Rule = ({ details, language, l }) => {
  const notice = auditActionLabel(textOf(details.sourceAction), language)
  const recipient = maskEmail(textOf(details.recipient))
  return {
    summary: [notice, recipient],
    status: l('Sent', 'Yoherejwe'),
    tone: 'info',
    lines: [
      ['Notification', 'Ubutumwa', notice],
      ['Recipient', 'Uwakiriye', recipient],
    ],
  }
}

/**
 * A missing reason stays empty through `&&`, so the attempt row drops out instead of showing a
 * humanized blank.
 */
const backupFailed: Rule = ({ details: { reason }, l }) => {
  const nextStep = l('ORVANTA will retry automatically.', 'ORVANTA izongera igerageze mu buryo bwikora.')
  return {
    summary: [`${l('Backup could not be sent.', 'Backup ntiyashoboye koherezwa.')} ${nextStep}`],
    status: l('Attention', 'Ikeneye kwitabwaho'),
    tone: 'attention',
    lines: [
      ['Attempt', 'Icyageragejwe', reason && humanizeCode(textOf(reason))],
      ['Next step', 'Igikurikira', nextStep],
    ],
  }
}

/**
 * Sets no tone, which leaves the default success, and gives no rows: the summary says everything.
 */
const backupUploaded: Rule = ({ l }) => ({
  summary: [
    l(
      'Business backup was stored successfully off this device.',
      'Business backup yabitswe neza hanze y’iki gikoresho.',
    ),
  ],
  status: l('Backed up', 'Yabitswe'),
  lines: [],
})

/**
 * Action codes mapped to their rules.
 */
export const serviceRules = {
  TRANSACTION_EMAIL_SENT: noticeSent,
  CONTINUITY_BACKUP_FAILED: backupFailed,
  CONTINUITY_BACKUP_UPLOADED: backupUploaded,
}
