/** Whether a person can see a window here. Only Linux knows that nobody can; elsewhere a test has to say so. */
export function hasDisplay(): boolean {
  if (process.env.ORVANTA_NO_DISPLAY) return false
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)
}
