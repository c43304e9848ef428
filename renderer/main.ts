/** Starts the drawing window. */
document.getElementById('cv')?.focus()
