/** Whether a power event is a wake that cold microphones and stale sessions should be mended for. */
export function shouldRunWakeRecoveryWork(
  type: unknown,
  sawSuspend: unknown,
  wakeRecoveryCompleted: unknown,
): boolean {
  const isWake = type === "resume" || type === "unlock-screen";
  return isWake && (sawSuspend === true || wakeRecoveryCompleted === true);
}
