/*
 * Passes on the shared generation spec under another name, with nothing added.
 */
import { generationSpec } from '../../../shared/contracts/card-data.js';

export const validVevaviNodeGenerationSpec = generationSpec;
