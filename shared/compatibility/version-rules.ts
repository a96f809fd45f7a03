/**
 * Checks and compares versions for the compatibility manifest, without any state. Ranges of whole
 * numbers are compared directly, while API ranges are first turned into single numbers; both end
 * in assertOrdered, which lets min equal max. A failed assertion throws an Error that begins with
 * the caller's label.
 */
export interface VersionRange {
  min: number;
  max: number;
}

/**
 * Takes two or three numbers, such as "1.2" or "1.2.3", but no pre-release suffix.
 */
export interface ApiVersionRange {
  min: string;
  max: string;
}

export function isSemanticVersion(value: unknown): value is string {
  return typeof value === 'string' && /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?$/.test(value);
}

/** Ignores pre-release suffixes: "1.2.3-beta" equals "1.2.3", so a beta may open the data of its own release. */
export function compareSemverCore(left: string, right: string): number {
  const [a, b] = [coreNumbers(left), coreNumbers(right)];
  // The first difference that is not zero decides: 1.10.0 against 1.9.0 gives 1, where a
  // comparison of texts would put 1.10.0 first.
  return a[0] - b[0] || a[1] - b[1] || a[2] - b[2];
}

export function assertInteger(value: unknown, label: string, minimum = 0): asserts value is number {
  if (!Number.isSafeInteger(value) || Number(value) < minimum) {
    throw new Error(`${label} must be an integer no smaller than ${minimum}`);
  }
}

export function assertVersionRange({ min, max }: VersionRange, label: string): void {
  assertInteger(min, `${label}.min`);
  assertInteger(max, `${label}.max`);
  assertOrdered(min, max, label);
}

export function assertApiVersionRange({ min, max }: ApiVersionRange, label: string): void {
  assertOrdered(numericApiVersion(min, `${label}.min`), numericApiVersion(max, `${label}.max`), label);
}

/**
 * A missing patch counts as 0, so "1.2" gives [1, 2, 0].
 */
function coreNumbers(version: string): [major: number, minor: number, patch: number] {
  const [major = 0, minor = 0, patch = 0] = version.replace(/-.*/s, '').split('.').map(Number);
  return [major, minor, patch];
}

function assertOrdered(min: number, max: number, label: string): void {
  if (min > max) throw new Error(`${label} min must not exceed max`);
}

/** One number that orders API versions, as long as minor and patch stay below 1,000. */
function numericApiVersion(version: string, label: string): number {
  if (!/^\d+\.\d+(?:\.\d+)?$/.test(version)) throw new Error(`${label} is invalid: ${version}`);
  const [major, minor, patch] = coreNumbers(version);
  // "1.2.3" becomes 1,002,003. A minor of 1,000 would equal the next major.
  return major * 1_000_000 + minor * 1_000 + patch;
}
