/*
 * Lets a test send owner commands to a device and collects the device's receipts. A command is
 * serialised once when issued, and that same text is later delivered, hashed and signed. It is
 * delivered again at each asking until a matching receipt is stored on it.
 */
import { createHmac, randomBytes, randomUUID } from 'node:crypto'
import { sha256 } from './keys.ts'
import { type CloudState, type Device, type Json, ok, type Reply, type Route, refusal } from './model.ts'

const LABEL = 'orvanta-owner-command-v1'
const HOUR = 3_600_000

export interface IssuedCommand {
  readonly id: string
  readonly deviceId: string
  readonly text: string
  readonly receiptToken: string
  /** Once it has one, it is delivered no more. */
  receipt?: Json
}

export interface OwnerCommands {
  readonly issued: IssuedCommand[]
  /** The server's clock: set it with that of the desktop. */
  time: Date
}

/** The owner asks something of a device, for an hour. `fields` changes the command. */
export function issueCommand(state: CloudState, deviceId: string, kind: string, payload: Json, fields: Json = {}) {
  const { issued, time } = state.ownerCommands
  const id = randomUUID()
  // `fields` is spread last and so wins over what stands above, for example to set an `expires_at`
  // in the past. A field set to undefined drops out of the JSON.
  const text = JSON.stringify({
    protocol: 1,
    id,
    kind,
    business_id: state.business.businessId,
    branch_id: state.devices.get(deviceId)?.branchId,
    device_id: deviceId,
    data_epoch: state.business.dataEpoch,
    actor_ref: `owner:${state.account.email}`,
    issued_at: time.toISOString(),
    expires_at: new Date(time.getTime() + HOUR).toISOString(),
    payload,
    ...fields,
  })
  const command: IssuedCommand = { id, deviceId, text, receiptToken: randomBytes(24).toString('base64url') }
  issued.push(command)
  return command
}

/**
 * The signature is keyed with the hash of the device's token and covers `server_time`, so it is
 * made anew for each delivery. Expired commands are delivered too: the expiry is not looked at
 * here.
 */
function deliver({ issued, time }: OwnerCommands, device: Device): Reply {
  const server_time = time.toISOString()
  const commands = issued
    .filter(({ deviceId, receipt }) => deviceId === device.id && !receipt)
    .map(({ text, receiptToken }) => ({
      command_json: text,
      command_hash: sha256(text).toString('hex'),
      receipt_token: receiptToken,
      server_time,
      signature: createHmac('sha256', sha256(device.token))
        .update(`${LABEL}\n${text}\n${receiptToken}\n${server_time}`)
        .digest('base64url'),
    }))
  return ok({ protocol: 1, server_time, commands })
}

/**
 * A receipt must come from the device that was addressed, and repeat both the hash of the text and
 * the token delivered with it.
 */
function takeReceipt({ issued }: OwnerCommands, device: Device, id: string | undefined, receipt: Json): Reply {
  const command = issued.find((known) => known.id === id && known.deviceId === device.id)
  if (
    !command ||
    receipt.command_hash !== sha256(command.text).toString('hex') ||
    receipt.receipt_token !== command.receiptToken
  )
    return refusal(409, 'receipt_mismatch')
  // The first receipt stays. A later one with another state is answered with the state of the
  // first.
  command.receipt ??= receipt
  return ok({ id, state: command.receipt.state })
}

export const ownerCommandRoutes = ({ ownerCommands }: CloudState): Route[] => [
  { at: 'GET /device/owner-commands', token: 'device', answer: ({ device }) => deliver(ownerCommands, device) },
  {
    at: 'POST /device/owner-commands/:id/receipt',
    token: 'device',
    answer: ({ device, body }, id) => takeReceipt(ownerCommands, device, id, body),
  },
]
