/** The version of the messages between host and runtime; each side requires exactly this one. */
export const currentRuntimeProtocolVersion = 2;

/** The oldest project package that is still imported, and the one that is exported. */
export const legacyProjectPackageVersion = 1;
export const projectPackageVersion = 2;

export const piTranscriptFormat = 'pi-jsonl-v1';
export const currentPluginApiVersion = '0.0.0';
export const currentRuntimeHostApiVersion = '0.1.0';
