import { expect, it, vi } from 'vitest';
import { anOpenProgram } from './openProgram.ts';
