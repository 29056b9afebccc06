import { configurationSteps } from '../connected/configuration/refresh.ts'
import { ownerRequestsStep } from '../connected/owner_commands/channel.ts'
import { recoveredStaffSteps } from '../connected/recovery/adoption.ts'
import { staffAccessStep } from '../connected/staff/access.ts'
import { joinedStep } from '../connected/staff/joinSetup.ts'
import type { Job } from '../gateway/scheduler.ts'
import { reportsJob } from '../reports/mail/scheduler.ts'
import { mailedBackupsJob } from '../services/backups/mailed.ts'
import { continuityJob } from '../services/backups/vault.ts'
import { noticesJob } from '../services/notices/sender.ts'
import { type PassStep, syncJob } from '../sync/pass.ts'

/** What the connected mode adds to every sync pass. */
const passSteps: readonly PassStep[] = [
  ...recoveredStaffSteps,
  ownerRequestsStep,
  staffAccessStep,
  ...configurationSteps,
  joinedStep,
]

/** What runs in the background, in the order in which it is started: sync, vault, mailed backups, reports, notices. */
export const jobs: readonly Job[] = [syncJob(passSteps), continuityJob, mailedBackupsJob, reportsJob, noticesJob]
