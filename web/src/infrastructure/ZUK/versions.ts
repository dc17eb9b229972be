/** Whether a version is later than another: their parts are compared as numbers, and 8.0 is later than 8. */
export function ranksAbove(version: string, other: string): boolean {
  const parts = version.split('.');
  const others = other.split('.');
  for (let index = 0; index < Math.min(parts.length, others.length); index++) {
    const difference = Number.parseInt(parts[index] as string, 10) - Number.parseInt(others[index] as string, 10);
    if (difference) return difference > 0;
  }
  return parts.length > others.length;
}
