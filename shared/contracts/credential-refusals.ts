/**
 * Why the host has no credential for the runtime. Its answer carries a text alone, so these are part of the wire: the
 * runtime compares with them as it takes the answer, and gives its own errors a code.
 */
export const credentialRefusals = {
  signInRequired: 'Ambrel sign-in is required',
  signInExpired: 'Ambrel sign-in has expired',
  notStarted: 'Ambrel authorization service has not started',
  unreachable: 'Ambrel cannot be reached',
} as const;
