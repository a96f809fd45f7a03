/** The permissions under which a conversation pays for generations without asking again. Stored grants name them. */

/** For what the agent generates. */
export const agentPaidGenerationGrantKey = 'paid-generation:v1';
/** For what the user generates on a card. */
export const vevaviDirectPaidGenerationGrantKey = 'vevavi-direct-paid-generation:v1';
