import { messageOf } from '../../shared/messageOf.ts'

type StaffJoinStage =
  | 'AUTH'
  | 'BRANCHES'
  | 'TRUST'
  | 'REQUEST'
  | 'APPROVAL'
  | 'RECEIPT'
  | 'READINESS'
  | 'BOOTSTRAP'
  | 'STAFF'
  | 'SHARING'
  | 'CONFIGURATION'
  | 'FIRST_SYNC'

/** Marks a failure with its stage, of which the page makes a support code. The innermost stage wins. */
export async function joinStageV24<Result>(stage: StaffJoinStage, work: () => Result): Promise<Awaited<Result>> {
  try {
    return await work()
  } catch (error) {
    const message = messageOf(error)
    if (/^ORV_JOIN_STAGE_[A-Z_]+:/.test(message)) throw error
    throw new Error(`ORV_JOIN_STAGE_${stage}: ${message}`, { cause: error })
  }
}
