/** The business sends from one mailbox, which an installer prepares and hands to the owner as a file. */
import { rmSync } from 'node:fs'
import { sqlTime } from '../../db/clock.ts'
import { tx } from '../../db/sql.ts'
import { readChosenJson } from '../../gateway/chosenJson.ts'
import { asText } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { build } from '../../shared/build.ts'
import { forgetTries } from '../backups/retries.ts'
import { type OnlineServicesStatus, onlineStatus } from './policy.ts'
import { auditOnline, mailCredentials, updateOnline } from './record.ts'
import { DEFAULT_PORT, DEFAULT_SENDER_NAME, plainEmail, type SmtpConfig, validEmail } from './smtp.ts'

const invalidFile = 'Invalid Quillmart mailer provisioning file'

function mailboxIn(file: Untrusted): SmtpConfig {
  if (file.format !== 'Quillmart-Mailer-Provisioning' || Number(asText(file.version)) !== 1)
    throw new Error(invalidFile)
  const senderEmail = plainEmail(file.senderEmail)
  const mailbox = {
    host: (asText(file.smtpHost) || build.mailHost).trim(),
    port: Number(asText(file.smtpPort) || DEFAULT_PORT),
    user: (asText(file.smtpUser) || senderEmail).trim(),
    // Mail services show such a password in groups of four.
    password: asText(file.appPassword).replace(/\s/g, ''),
    senderEmail,
    senderName: asText(file.senderName).trim() || DEFAULT_SENDER_NAME,
    custodyEmail: plainEmail(file.custodyEmail || senderEmail),
  }
  const { host, port, user, password, custodyEmail } = mailbox
  const reachable = host !== '' && Number.isInteger(port) && port >= 1 && port <= 65535
  if (!reachable || !validEmail(senderEmail) || !validEmail(custodyEmail) || !user || password.length < 12)
    throw new Error('Mailer provisioning file is incomplete')
  if (port === 25 || port === 587)
    throw new Error(
      `This file names port ${port}, which begins without encryption. Ask whoever prepared it for one with the mail service's TLS port, usually 465.`,
    )
  return mailbox
}

async function importMailerProvisioning(
  request: Request,
): Promise<{ canceled: boolean; status: OnlineServicesStatus }> {
  const { db, session } = request
  const types = [{ name: 'Orvanta online-service setup', extensions: ['orvamailer', 'json'] }]
  const file = await readChosenJson(request, { types }, invalidFile)
  if (!file) return { canceled: true, status: onlineStatus(db) }
  const { host, port, user, password, senderEmail, senderName, custodyEmail } = mailboxIn(file.record)
  tx(db, () => {
    updateOnline(db, {
      smtp_host: host,
      smtp_port: port,
      smtp_secure: 1,
      sender_email: senderEmail,
      sender_name: senderName,
      custody_email: custodyEmail,
      mailer_configured_at: sqlTime(),
      updated_at: sqlTime(),
    })
    forgetTries(db, 'mail')
    const details = { senderEmail, custodyEmail, smtpHost: host, smtpPort: port }
    auditOnline(db, session.userId, 'MAILER_PROVISIONING_IMPORTED', details)
    // Last, since no rollback takes it back: the new password must not be offered to the former server.
    mailCredentials.write({ smtpUser: user, smtpAppPassword: password })
  })
  try {
    rmSync(file.path)
  } catch {
    // It holds the password in the clear and should go, but it may lie on a medium that can only be read.
  }
  return { canceled: false, status: onlineStatus(db) }
}

export const provisioningOperations = {
  importProvisioning: operation({ roles: ['owner'] }, importMailerProvisioning),
}
