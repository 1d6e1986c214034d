-- Helpers for style sheets: local utilities = require "Utilities"
local M = {}

-- A new table that leads from each value back to its key.
function M.inverse_table(source)
    local inverse = {}
    for key, value in pairs(source) do inverse[value] = key end
    return inverse
end

return M
