/** How many local backups the owner can choose to keep. */
export const backupRetentions: readonly number[] = [15, 30, 60, 90, 180]
